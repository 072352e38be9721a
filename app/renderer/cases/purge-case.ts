/*
 * Offers the purge of an archived case, asks for confirmation, runs it on the host and reports how
 * it ended. `purgeCaseNow` guards against a second run with the `purging` set, and `purge` makes
 * the call and turns its outcome into an operation entry, a toast and, if need be, a dialog. The
 * call can outlast both the open case and the session, so the case id is passed along and the user
 * and the open case are checked again afterwards.
 */
import type { PurgedCase } from '../../src/shared/cases/case-changes.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { countOf } from '../../src/shared/text.ts';
import type { PageContext } from '../page/context.ts';
import { confirmIrreversible } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { leaveCase, onCaseLoaded, refreshCase } from '../page/open-case.ts';
import { followUser } from '../page/session.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import { refreshAppStateAfterOpen } from '../page/workspace.ts';
import { describeKeptCopies } from '../settings/data-folder.ts';
import { statusOf } from './case-state.ts';
import { describePurge, leftFileLines } from './purge-notice.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'switchView' | 'operations'>;
/** The cases whose purge runs. To read a large package takes long, and meanwhile the user may open another case. */
const purging = new Set<number>();

/** The button with which an administrator deletes an archived case for good. */
export const qelPurgeCaseUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(({ case: record }) => {
      el('btn-purge-case').hidden = statusOf(record) !== 'Archived';
      // The one button serves whichever case is open, so its busy state has to be set anew for
      // each case loaded.
      showWhetherPurging();
    });
    onMarkup('data-qel-action', { 'purge-case-now': purgeCaseNow });
  },
});

function showWhetherPurging(): void {
  const shown = context.state.bundle?.case.id;
  // While case 7 is being purged and case 8 is open, the button isn't busy; on return to case 7 it
  // is again. Null removes the attribute.
  el('btn-purge-case').ariaBusy = shown !== undefined && purging.has(shown) ? 'true' : null;
}

async function purgeCaseNow(): Promise<void> {
  // Taken before the dialog opens, so the case that is purged is the one named in the question.
  const record = context.state.bundle?.case;
  if (!record || purging.has(record.id)) return;
  const caseNo = record.caseNo || 'this case';
  const isConfirmed = await confirmIrreversible(
    `PERMANENTLY PURGE case ${caseNo}?`,
    `This cannot be undone. The case, all evidence files, managed Timeline Recon copies, and all case data will be deleted. Original Recon files referenced outside QEL storage will not be deleted. Backups keep their copies, and so do the safety snapshots of earlier restores in ${describeKeptCopies(context.state.paths)} A tombstone audit entry will be retained.`,
    'Purge Case',
  );
  if (!isConfirmed) return;
  // Added after the confirmation, so a refusal leaves nothing to undo.
  purging.add(record.id);
  showWhetherPurging();
  // `finally` also runs if the purge throws. Otherwise the id would stay in the set and block
  // another attempt.
  await purge(record.id, caseNo).finally(() => {
    purging.delete(record.id);
    showWhetherPurging();
  });
}

async function purge(caseId: number, caseNo: string): Promise<void> {
  const { api, state, showToast, switchView, operations } = context;
  // Has to be called before the request, so that the function it returns can tell afterwards
  // whether the same user is still there.
  const isSameUser = followUser();
  const operationId = operations.begin({
    kind: 'case-purge',
    title: `Purging ${caseNo}`,
    currentStep: 'Checking its packages',
    waitForResult: true,
  });
  let result: PurgedCase;
  try {
    result = await api.casePurge(caseId, undefined, { operationId });
  } catch (error) {
    // A cancelled job arrives as an error too. Its code sets it apart, so it ends without a toast
    // or a reload.
    if (codeOf(error) === 'FILE_JOB_CANCELED') {
      return operations.cancel(operationId, 'Purge cancelled. Nothing was removed.');
    }
    const failure = `Purge failed: ${hostMessageOf(error)}`;
    // The operation is closed before the check of the user. If that came first, a change of user
    // would leave the entry running.
    operations.fail(operationId, failure);
    if (!isSameUser()) return;
    showToast(failure, 'error', 12_000);
    return refreshCase(); // Another user may have restored or purged the case.
  }
  const { cleanupWarnings, preservedArtifacts } = result;
  const notice = describePurge(caseNo, result);
  operations.complete(operationId, notice, { details: leftFileLines(preservedArtifacts) });
  if (!isSameUser()) return;

  if (cleanupWarnings.length || preservedArtifacts.length) showToast(notice, 'warning', 12_000);
  else showToast(notice, 'success');
  // The user may have opened another case while the purge ran.
  if (state.activeCaseId === caseId) {
    // A failure here is logged and no more, because the case is already purged and the dashboard
    // must still be shown.
    await leaveCase().catch((error) => console.error('The purged case is still the open one.', error));
    switchView('dashboard');
  }
  // Runs even if another case is open by now, since the purged one has gone from the workspace
  // either way.
  await refreshAppStateAfterOpen();
  if (cleanupWarnings.length) tellCleanupWarnings(cleanupWarnings.length);
}

function tellCleanupWarnings(count: number): void {
  showDbModal({
    title: 'Purge completed with a cleanup warning',
    body: `The case records were purged, but ${countOf(count, 'managed cleanup item')} could not be removed. QEL retries quarantined items when the workspace opens; review System Logs if the warning continues.`,
    tone: 'warning',
    confirmLabel: 'OK',
    showCancel: false,
    onConfirm: () => hideDbModal('confirmed'),
  });
}
