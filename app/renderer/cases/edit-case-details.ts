import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { assertCaseEditable, changedMembers, saveToCase, withCase } from './case-changes.ts';
import { offerCaseChoices, textsIn } from './case-form.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'modals'>;
/** What the fields held when the dialog opened. */
let shown: ReturnType<typeof textsIn> = {};

/** Corrects what was said of a case when it was created. */
export const qelEditCaseDetailsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'open-edit-case-details': openEditCaseDetails,
      'save-edit-case-details': (button) => runOnce(button, saveEditCaseDetails),
      'ecd-close': closeEditCaseDetails,
    });
    onCaseLeft(closeEditCaseDetails);
    // A workstation that locks closes the dialog.
    onSettleEdits(async () => el('edit-case-modal').hidden !== false || saveEditCaseDetails());
  },
});

const form = (): HTMLFormElement => el<HTMLFormElement>('edit-case-form');

function openEditCaseDetails(): void {
  const { state, modals } = context;
  if (!state.bundle || !assertCaseEditable()) return;
  const { case: record } = state.bundle;
  el<HTMLInputElement>('ecd-desc').value = record.title || record.description;
  offerCaseChoices(form(), state.settings, record);
  shown = textsIn(form());
  modals.open(el('edit-case-modal'), {
    labelledBy: 'edit-case-modal-title',
    initialFocus: '#ecd-desc',
    onClose() {
      shown = {};
      form().reset();
    },
  });
}

function closeEditCaseDetails(): void {
  context.modals.close(el('edit-case-modal'));
}

/** Answers whether everything is stored. */
async function saveEditCaseDetails(): Promise<boolean> {
  const edited: Partial<CaseBundleCase> = changedMembers(textsIn(form()), shown);
  if (edited.title !== undefined) Object.assign(edited, { description: edited.title });
  if (Object.keys(edited).length) {
    const saved = await saveToCase({
      action: 'Saving the case details',
      send: (caseId) => context.api.caseUpdate(caseId, edited),
      adopt: withCase(edited),
    });
    if (!saved) return false;
    context.showToast('Case details updated.', 'success');
  }
  closeEditCaseDetails();
  return true;
}
