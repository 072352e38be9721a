import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { onOtherUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { assertCaseEditable, changedMembers, saveToCase, withCase } from './case-changes.ts';
import { fillCaseChoices, textsIn } from './case-form.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'modals'>;
/** The stored values, as the fields showed them when the dialog opened. */
let shown: ReturnType<typeof textsIn> = {};

/** The edits in a dialog that was closed by the end of a session, by case id. */
const drafts = new Map<number, Partial<CaseBundleCase>>();

/** The Edit Case Details dialog. It writes only on Save. */
export const qelEditCaseDetailsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'open-edit-case-details': openEditCaseDetails,
      'save-edit-case-details': (button) => runOnce(button, saveEditCaseDetails),
      'ecd-close': closeEditCaseDetails,
    });
    onCaseLeft(closeEditCaseDetails);
    onOtherUser(() => drafts.clear());
  },
});

const form = (): HTMLFormElement => el<HTMLFormElement>('edit-case-form');
const readEdits = (): Partial<CaseBundleCase> => changedMembers(textsIn(form()), shown);

function openEditCaseDetails(): void {
  const { state, modals } = context;
  if (!state.bundle || !assertCaseEditable()) return;
  const { case: record } = state.bundle;
  const fill = (values: CaseBundleCase) => {
    el<HTMLInputElement>('ecd-desc').value = values.title;
    fillCaseChoices(form(), state.settings, values);
  };
  const stored = { ...record, title: record.title || record.description };
  fill(stored);
  shown = textsIn(form());
  const draft = drafts.get(record.id);
  drafts.delete(record.id);
  if (draft) fill({ ...stored, ...draft });
  el('ecd-draft').hidden = !draft;
  modals.open(el('edit-case-modal'), {
    labelledBy: 'edit-case-modal-title',
    initialFocus: '#ecd-desc',
    isEdited: () => Object.keys(readEdits()).length > 0,
    onClose(reason) {
      const edits = readEdits();
      if (reason === 'session-end' && Object.keys(edits).length) drafts.set(record.id, edits);
      shown = {};
      form().reset();
    },
  });
}

function closeEditCaseDetails(): void {
  context.modals.close(el('edit-case-modal'));
}

async function saveEditCaseDetails(): Promise<void> {
  const edited = readEdits();
  if (edited.title !== undefined) Object.assign(edited, { description: edited.title });
  if (Object.keys(edited).length) {
    const saved = await saveToCase({
      action: 'Saving the case details',
      send: (caseId) => context.api.caseUpdate(caseId, edited),
      adopt: withCase(edited),
    });
    if (!saved) return;
    context.showToast('Case details updated.', 'success');
  }
  closeEditCaseDetails();
}
