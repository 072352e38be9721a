import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { holdDialog } from '../page/modal-accessibility.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { onFindKept } from '../page/pending-edits.ts';
import { onOtherUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { assertCaseEditable, saveCaseTexts } from './case-changes.ts';
import { fillCaseChoices, textsIn } from './case-form.ts';

let context: Pick<PageContext, 'state' | 'showToast' | 'modals'>;
/** The stored values, as the fields showed them when the dialog opened. */
let shown: ReturnType<typeof textsIn> = {};
/** The record that the edits are based on; null after a refusal, which has named what is so now. */
let recordBefore: CaseBundleCase | null = null;

interface Draft {
  readonly edits: Partial<CaseBundleCase>;
  readonly recordBefore: CaseBundleCase | null;
}

/** The edits in a dialog that was closed by the end of a session, by case id. */
const drafts = new Map<number, Draft>();

/** The Edit Case Details dialog. It writes only on Save. */
export const qelEditCaseDetailsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'open-edit-case-details': openEditCaseDetails,
      'save-edit-case-details': (button) =>
        runOnce(button, () => holdDialog(el('edit-case-modal'), saveEditCaseDetails)),
      'ecd-close': closeEditCaseDetails,
    });
    onCaseLeft(closeEditCaseDetails);
    onOtherUser(() => drafts.clear());
    onFindKept(() => drafts.size > 0);
  },
});

const form = (): HTMLFormElement => el<HTMLFormElement>('edit-case-form');
/** Shown for a case whose description says something else than its title. */
const ownDescription = (): HTMLElement => el('ecd-report-desc-field');
const readEdits = (): Partial<CaseBundleCase> => changedMembers(textsIn(form()), shown);

function openEditCaseDetails(): void {
  const { state, modals } = context;
  if (!state.bundle || !assertCaseEditable()) return;
  const { case: record } = state.bundle;
  const fill = (values: CaseBundleCase) => {
    el<HTMLInputElement>('ecd-desc').value = values.title;
    el<HTMLTextAreaElement>('ecd-report-desc').value = values.description;
    fillCaseChoices(form(), state.settings, values);
  };
  const stored = { ...record, title: record.title || record.description };
  ownDescription().hidden = !record.description || record.description === stored.title;
  fill(stored);
  shown = textsIn(form());
  const kept = drafts.get(record.id);
  drafts.delete(record.id);
  // A save that outlasted the workstation lock has left nothing to finish.
  const draft = kept && Object.keys(changedMembers(kept.edits, stored)).length > 0 ? kept : undefined;
  recordBefore = draft ? draft.recordBefore : record;
  if (draft) fill({ ...stored, ...draft.edits });
  el('ecd-draft').hidden = !draft;
  modals.open(el('edit-case-modal'), {
    labelledBy: 'edit-case-modal-title',
    initialFocus: '#ecd-desc',
    isEdited: () => Object.keys(readEdits()).length > 0,
    onClose(reason) {
      const edits = readEdits();
      if (reason === 'session-end' && Object.keys(edits).length)
        drafts.set(record.id, { edits, recordBefore });
      shown = {};
      form().reset();
    },
  });
}

function closeEditCaseDetails(): void {
  context.modals.close(el('edit-case-modal'));
}

async function saveEditCaseDetails(): Promise<void> {
  const { bundle } = context.state;
  const edited = readEdits();
  if (edited.title !== undefined && ownDescription().hidden) {
    Object.assign(edited, { description: edited.title });
  }
  if (bundle && Object.keys(edited).length) {
    const saved = await saveCaseTexts('Saving the case details', edited, recordBefore ?? bundle.case);
    recordBefore = null;
    if (!saved) return;
    drafts.delete(bundle.case.id); // A workstation lock may have closed the dialog meanwhile.
    context.showToast('Case details updated.', 'success');
  }
  closeEditCaseDetails();
}
