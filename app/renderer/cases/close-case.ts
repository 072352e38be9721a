/*
 * Closes the open case from the button below its conclusion. Pending edits are saved first, then
 * the conclusion is checked and the user is asked to confirm. Only after the status is stored does
 * the page leave the case, refresh the settings and show the dashboard. Each wait is followed by a
 * check that the same case is still open, so that a late answer can't act on another one.
 */
import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, leaveCase, onCaseLoaded } from '../page/open-case.ts';
import { settleEdits } from '../page/pending-edits.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { refreshSettings } from '../page/workspace.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { statusOf } from './case-state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'switchView'>;

/** The Close Case button below the conclusion: closes the case and returns to the dashboard. */
export const qelCloseCaseUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(({ case: record }) => {
      el('conclusion-close-btn').hidden = /^(Closed|Archived)$/.test(statusOf(record));
    });
    onMarkup('data-qel-action', {
      'close-case-from-conclusion': (button) => runOnce(button, () => closeActiveCaseFromConclusion(button)),
    });
  },
});

async function closeActiveCaseFromConclusion(button: HTMLElement): Promise<void> {
  const { api, state, showToast, switchView } = context;
  const isCurrent = followCase();
  const areStored = await settleEdits();
  keepFocus(button); // `settleEdits` has blurred it.
  if (!areStored || !isCurrent() || !state.bundle) return;
  // Taken after the edits have settled, so that a conclusion typed just before the click counts.
  const { notes, case: record } = state.bundle;
  // The button is only marked with `aria-disabled`, which doesn't stop clicks, so the check is
  // needed here too.
  if (!QelNoteTemplateScaffold.hasSubstantiveConclusion(notes.conclusion)) {
    showToast('Write a conclusion before closing the case.', 'warning');
    return;
  }
  const hold =
    statusOf(record) === 'Legal Hold' ? 'The case is on Legal Hold, which ends when it is closed. ' : '';
  const isSure = await confirmAsync(
    `Close case ${record.caseNo}?`,
    `${hold}This will set the case status to Closed and return you to the dashboard.`,
  );
  if (!isSure || !isCurrent()) return;
  const saved = await saveToCase({
    action: 'Closing the case',
    isAllowed: () => true, // Like the status select, this works in a locked case.
    // Sends the status that the case had when the question was asked.
    send: (caseId) => api.caseUpdate(caseId, { status: 'Closed', expected: { status: record.status } }),
    adopt: withCase({ status: 'Closed' }),
  });
  if (!saved || !isCurrent()) return;
  // The case is already closed at this point, so a failure here is logged and the user still gets
  // to the dashboard.
  await leaveCase().catch((error) => console.error('The closed case is still the open one.', error));
  void refreshSettings();
  switchView('dashboard');
  showToast(`Case ${record.caseNo} closed and returned to Dashboard.`, 'success');
}
