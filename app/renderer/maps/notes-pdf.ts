/*
 * Exports the shown map as a PDF through the host and reports the result both as an operation and
 * as a toast. The map is noted at the start, so the export stays with it even if another one is
 * opened meanwhile. The operation begun here ends as completed, cancelled or failed, depending on
 * the host's answer. Refusals and thrown errors meet in one handler, which gives both the same
 * message form.
 */
import type { SavedMapNotes } from '../../src/shared/channels/maps.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { stopMapMotion } from './playback.ts';
import { drawMap } from './state.ts';
import { type MapPlace, shownMap } from './store.ts';

let context: Pick<PageContext, 'api' | 'operations' | 'reveal' | 'showToast'>;

const STEPS = ['Verifying retained map', 'Building PDF', 'Saving file'];
const SAVED = 'Incident-map PDF saved';
const INCOMPLETE = 'Incident-map PDF saved; completion is incomplete.';
const WITHOUT_CLOSE_UPS =
  'Incident-map PDF saved. Close-ups were omitted because this lock uses an older capture format.';

/** The document of a locked map. */
export const qelMapNotes = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'maps-export-report-pdf-topbar': (button) => runOnce(button, handleExportIncidentMapPdf),
    });
  },
});

async function handleExportIncidentMapPdf(): Promise<void> {
  const place = shownMap();
  if (!place) return;
  // Motion is stopped and the map redrawn before the export is requested.
  stopMapMotion();
  drawMap();
  const { operations, showToast } = context;
  const operation = operations.begin({
    kind: 'incident-map-pdf',
    title: 'Exporting incident map PDF',
    steps: STEPS,
    currentStep: STEPS[1] ?? '',
  });
  showToast('Generating incident-map PDF…', 'info', 6000);
  try {
    await exportPdf(place, operation);
  } catch (error) {
    const message = formatActionError('Exporting the incident map', error);
    operations.fail(operation, message);
    showToast(message, 'error', 7000);
  }
}

async function exportPdf({ caseId, workspaceId }: MapPlace, operation: string): Promise<void> {
  const answer = await context.api.incidentMapExportPdf(caseId, workspaceId);
  // An answer is either a saved file, a cancellation or an error. Cancelling closes the operation
  // without a toast, and an error is thrown so that the caller reports it.
  if (isSavedOutput(answer)) tellSaved(answer, operation);
  else if ('canceled' in answer) context.operations.cancel(operation, 'Incident-map PDF export cancelled.');
  else throw new Error(answer.error || 'Incident-map export failed.');
}

function tellSaved(answer: SavedMapNotes, operation: string): void {
  const { operations, reveal, showToast } = context;
  // This text is only the one for full success. Where the feedback finds the output unverified or
  // incomplete, INCOMPLETE is told instead, even if close-ups are missing too.
  const saved = answer.closeUpsUnavailable ? WITHOUT_CLOSE_UPS : SAVED;
  const { tone, message } = savedOutputFeedback(answer, {
    saved,
    unverified: INCOMPLETE,
    incomplete: INCOMPLETE,
  });
  const action = reveal.folderButtonFor(answer.savedTo);
  // The button for the folder goes with either ending, as a file has been saved in both.
  if (tone === 'success') operations.complete(operation, message, { action });
  else operations.fail(operation, message, { action });
  // Missing close-ups leave the operation complete, but the toast becomes a warning and stays for
  // 10 seconds instead of 7.
  if (tone !== 'success') showToast(message, tone, 10_000, action);
  else if (answer.closeUpsUnavailable) showToast(message, 'warning', 10_000, action);
  else showToast(message, 'success', 7000, action);
}
