/*
 * Saves the selected item's chain of custody as a PDF and reports how that ended. `onPdfButton`
 * checks the selection and keeps the button busy, while `saveCustodyPdf` sorts the answer into
 * saved, failed or canceled. A failure is thrown, so that it ends in the same toast as a rejected
 * request.
 */
import { isSavedOutput } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { setBusy } from './custody-display.ts';
import { custody } from './custody-state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'operations' | 'reveal'>;

const SAVED = 'Chain of Custody PDF saved';

/** The "CoC PDF" button of the open record. */
export const qelCustodyPdfUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'coc-save-pdf': onPdfButton });
  },
});

async function onPdfButton(button: HTMLButtonElement): Promise<void> {
  const { state, showToast } = context;
  if (state.activeCaseId === null || custody.selectedEvidenceId === null) return;
  setBusy(button, true);
  try {
    await saveCustodyPdf(state.activeCaseId, custody.selectedEvidenceId);
  } catch (error) {
    showToast(formatActionError('Generating the chain-of-custody PDF', error), 'error', 7000);
  } finally {
    setBusy(button, false);
  }
}

async function saveCustodyPdf(caseId: number, evidenceId: number): Promise<void> {
  const { api, showToast, operations, reveal } = context;
  const answer = await api.evidenceCustodyPdf(caseId, evidenceId);
  if (isSavedOutput(answer)) {
    const action = reveal.folderButtonFor(answer.savedTo);
    // Begun only once the answer is here, so the operation records an outcome and not progress.
    const operationId = operations.begin({ kind: 'custody-pdf', title: 'Chain of Custody PDF', quiet: true });
    if (answer.ok && !answer.partial && !answer.cleanupIncomplete) {
      operations.complete(operationId, SAVED, { action });
      showToast(SAVED, 'success', 7000, action);
    } else {
      // The file exists in this branch too, so the folder button is still offered although the
      // operation counts as failed. An empty warning falls back to the general text.
      const warning = answer.warning || `${SAVED}, but completion checks are incomplete.`;
      operations.fail(operationId, warning, { action });
      showToast(warning, 'warning', 9000, action);
    }
  } else if (!answer.canceled) {
    throw new Error(answer.reason || 'Unknown error');
  } else if (answer.cleanupIncomplete) {
    // A cancellation without leftovers reaches no branch and stays silent.
    showToast('Chain of Custody PDF canceled. Temporary-file cleanup is incomplete.', 'warning', 9000);
  }
}
