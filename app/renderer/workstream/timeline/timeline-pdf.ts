/*
 * Asks the host for a PDF of the open case's timeline and tells the user how it went. A saved file
 * leads to a toast with a button for its folder, and an error to a dialog. An answer that is
 * neither shows nothing.
 */
import { isSavedOutput, savedOutputFeedback } from '../../outputs/saved-output-feedback.ts';
import type { PageContext } from '../../page/context.ts';
import { ask } from '../../page/dialogs.ts';
import { whenDbModalIsFree } from '../../page/shared-dialog.ts';

const FAILED = 'PDF export failed.';
const INCOMPLETE = 'Timeline PDF saved; completion is incomplete.';
const WORDING = {
  saved: 'Timeline PDF exported and verified.',
  unverified: INCOMPLETE,
  incomplete: INCOMPLETE,
};

/** Exports the whole audit timeline of the open case, whatever the view's filters. */
export async function printTimelinePDF({
  api,
  state,
  showToast,
  reveal,
}: Pick<PageContext, 'api' | 'state' | 'showToast' | 'reveal'>): Promise<void> {
  // A rejected call is turned into an error answer, so it ends in the same dialog as an error that
  // the host reports.
  const answer = await api.timelineExportPdf(state.activeCaseId ?? 0).catch((error) => {
    console.error('printTimelinePDF error', error);
    return { error: FAILED };
  });
  if (isSavedOutput(answer)) {
    const { tone, message } = savedOutputFeedback(answer, WORDING);
    const action = reveal.folderButtonFor(answer.savedTo);
    showToast(message, tone, tone === 'success' ? 7000 : 10_000, action);
  } else if ('error' in answer) {
    const title = 'The timeline PDF was not saved';
    await whenDbModalIsFree(); // It may hold what the user is typing.
    await ask(
      { title, body: answer.error || FAILED, tone: 'danger', confirmLabel: 'OK', showCancel: false },
      () => true,
    );
  }
}
