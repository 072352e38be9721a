import { isSavedOutput } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { setBusy } from './custody-display.ts';
import { custody } from './custody-state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'reveal'>;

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
  const { api, showToast, reveal } = context;
  const answer = await api.evidenceCustodyPdf(caseId, evidenceId);
  if (isSavedOutput(answer)) {
    const isComplete = answer.ok && !answer.partial && !answer.cleanupIncomplete;
    if (!isComplete) {
      const fallback = 'Chain of Custody PDF saved, but completion checks are incomplete.';
      showToast(answer.warning || fallback, 'warning', 9000);
    }
    const wasOffered = reveal.offerRevealPromptForPath(
      answer.savedTo,
      'Chain of Custody PDF saved. Reveal in folder?',
    );
    if (isComplete && !wasOffered) showToast('Chain of Custody PDF saved', 'success');
  } else if (!answer.canceled) {
    throw new Error(answer.reason || 'Unknown error');
  } else if (answer.cleanupIncomplete) {
    showToast('Chain of Custody PDF canceled. Temporary-file cleanup is incomplete.', 'warning', 9000);
  }
}
