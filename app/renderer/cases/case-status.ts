/*
 * Runs the status select of the open case. A choice is checked first: closing needs a conclusion,
 * and archiving needs a closed case. It is then saved through the call that fits the change, since
 * archiving and restoring have calls of their own. Once no newer choice is waiting, the select is
 * drawn again from the shared bundle. Most steps wait for something, so they check that the same
 * case is still open before going on.
 */
import type { CaseBundle, CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { isBeingChosen } from '../page/keyboard-choices.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLoaded } from '../page/open-case.ts';
import { perform } from '../page/operations.ts';
import { settleEdits } from '../page/pending-edits.ts';
import { hideDbModal, runOnce, showDbModal } from '../page/shared-dialog.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { type CaseStatus, statusOf } from './case-state.ts';

/** The status for each option value of the select. */
const STATUSES: Readonly<Record<string, CaseStatus>> = {
  active: 'Active',
  review: 'In Review',
  hold: 'Legal Hold',
  intake: 'Intake',
  closed: 'Closed',
  archived: 'Archived',
};

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** The status select. It also works in a locked case, because changing the status is how a case is unlocked. */
export const qelCaseStatusUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onMarkup('data-qel-change', { 'case-status': caseStatusChanged });
  },
});

function draw({ case: record }: CaseBundle): void {
  const status = statusOf(record);
  const value = Object.keys(STATUSES).find((one) => STATUSES[one] === status) ?? 'active';
  const select = el<HTMLSelectElement>('case-status-select');
  if (select.ariaBusy || isBeingChosen(select)) return; // Keep a choice that isn't stored yet.
  const archived = select.options.namedItem('case-status-archived');
  // Offers archiving only where `changeStatus` would accept it.
  if (archived) archived.hidden = status !== 'Closed' && status !== 'Archived';
  select.value = value;
  select.className = `case-inline-select status-select status-${value}`;
}

/** Saves one change at a time. Of the statuses chosen during a save, only the last is saved next. */
async function caseStatusChanged(select: HTMLSelectElement): Promise<void> {
  const isCurrent = followCase();
  await runOnce(select, async () => {
    let tried: string | undefined;
    // If Closed is chosen and then Legal Hold while the first save runs, the loop goes round once
    // more for Legal Hold. A choice that failed is not tried again, because it equals `tried`.
    while (isCurrent() && select.value !== tried) {
      tried = select.value;
      await changeStatus(STATUSES[tried]);
    }
  });
  // Puts the select back to the stored status after a refused or failed choice.
  if (context.state.bundle) draw(context.state.bundle);
}

async function changeStatus(wanted: CaseStatus | undefined): Promise<void> {
  const { bundle } = context.state;
  if (!bundle || !wanted) return;
  const current = statusOf(bundle.case);
  if (wanted === current) return;
  const isCurrent = followCase();
  // An archived case that goes back to Closed is not asked for a conclusion.
  if (wanted === 'Closed' && current !== 'Archived' && !(await hasConclusion())) return;
  // Saving the pending edits takes time, in which another case may have been opened.
  if (!isCurrent()) return;
  if (wanted === 'Archived' && current !== 'Closed') {
    context.showToast('Only closed cases can be archived.', 'error');
    return;
  }
  await saveToCase({
    action: 'Changing the status',
    // Lets the change through in a locked case, such as one on Legal Hold.
    isAllowed: () => true,
    send: () => sendStatus(bundle.case, wanted),
    adopt: withCase({ status: wanted, archived: wanted === 'Archived' }),
  });
}

async function sendStatus(shown: CaseBundleCase, wanted: CaseStatus) {
  const { api } = context;
  const caseId = shown.id;
  if (wanted === 'Archived') return api.caseArchive(caseId);
  // `expected` carries the stored text, not its label: "under review", for example, and not "In
  // Review".
  if (!shown.archived) return api.caseUpdate(caseId, { status: wanted, expected: { status: shown.status } });
  const restored = await api.caseRestore(caseId); // Restoring sets the status to Closed.
  // From Archived to Active takes two calls, a restore and then an update. For Closed the restore
  // alone is enough.
  return wanted === 'Closed' ? restored : api.caseUpdate(caseId, { status: wanted });
}

/** Saves pending edits first, so that a conclusion just typed counts. Shows a dialog if there is none. */
async function hasConclusion(): Promise<boolean> {
  const focused = document.activeElement as HTMLElement | null;
  // The promise is awaited only after the focus is back, so the user doesn't lose their place
  // while the edits are saved.
  const areStored = settleEdits();
  focused?.focus(); // `settleEdits` has blurred the select.
  if (!(await areStored)) return false;
  // Read only now, because the bundle from before the save may lack the conclusion just typed.
  const { bundle } = context.state;
  if (QelNoteTemplateScaffold.hasSubstantiveConclusion(bundle?.notes.conclusion)) return true;
  showDbModal({
    title: 'Conclusion Required',
    body: [
      make('p', {}, 'A conclusion must be written before this case can be closed.'),
      make(
        'p',
        { class: 'muted' },
        'Document the investigation outcome, actions taken, and recommendations to prevent recurrence.',
      ),
    ],
    tone: 'warning',
    confirmLabel: 'Write Conclusion',
    onConfirm() {
      hideDbModal('confirmed');
      perform('centerTab', 'notes');
      perform('notesTab', 'conclusion');
      const editor = el('conclusion-textarea');
      // While there is no conclusion the editor may be hidden and can't take the focus, so the
      // button in the empty state gets it.
      (editor.hidden ? el('conclusion-empty').querySelector('button') : editor)?.focus();
    },
  });
  // Doesn't wait for the dialog. This attempt to close ends here, and the user chooses Closed
  // again after writing.
  return false;
}
