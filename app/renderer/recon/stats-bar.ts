/*
 * Writes the figures above the timeline from `recon` and exports the session as a PDF. A change of
 * the records redraws every figure, while a new set of shown events redraws only the event count,
 * which reads two lengths. The span relies on the order of the event times. An export asks the
 * host for the file, then reports the outcome both as an operation and as a toast.
 */
import { countOf } from '../../src/shared/text.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { getCurrentUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { onEventsShown, onReconChanged, recon } from './state.ts';
import { offsetText } from './time-text.ts';

let context: Pick<PageContext, 'api' | 'showToast' | 'operations' | 'reveal'>;

/** The figures above the timeline, the count of parsed logs on the first tab, and the session's PDF. */
export const qelReconStats = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onReconChanged(draw);
    onEventsShown(drawEventCount);
    onMarkup('data-qel-action', { 'recon-export-pdf': (button) => runOnce(button, exportPdf) });
  },
});

/** Runs at each keystroke of a search, and therefore counts nothing. */
function drawEventCount(): void {
  const { count } = recon.events;
  // `countOf` chooses between singular and plural, and only its leading digits are replaced by
  // grouped ones: "1234 events" becomes "1,234 events" in an English locale.
  const total = countOf(count, 'event').replace(/^\d+/, count.toLocaleString());
  const shownCount = recon.shown.rows.length;
  el('recon-stat-events').textContent =
    shownCount < count ? `${shownCount.toLocaleString()} / ${total}` : total;
}

function draw(): void {
  const { events, sources, conflicts, mapClips } = recon;
  drawEventCount();

  const parsedCount = sources.filter(({ eventCount }) => eventCount > 0).length;
  el('recon-stat-sources').textContent = sources.length
    ? `${parsedCount}/${countOf(sources.length, 'source')} parsed`
    : 'No sources';
  const badge = el('recon-badge-sources');
  badge.hidden = !sources.length;
  badge.textContent = `${parsedCount}/${sources.length}`;
  badge.classList.toggle('tone-warning', parsedCount < sources.length);

  el('recon-stat-span').textContent = spanText(events.time);
  el('recon-stat-offset').textContent = offsetText(events.time);
  // Each event in a conflict holds a 1, so this counts events, not pairs: two events at the same
  // time give 2. The sum is a plain number and doesn't wrap at 255 like the array's elements.
  const conflictCount = conflicts.reduce((sum, one) => sum + one, 0);
  el('recon-stat-conflicts').hidden = conflictCount === 0;
  el('recon-stat-conflicts').textContent = countOf(conflictCount, 'conflict');
  // `exportPdf` tests the same sum again before it asks the host.
  el('recon-export-pdf-btn').hidden = events.count + mapClips.length === 0;
}

/** The times are in order, and events without one come first. */
function spanText(times: Float64Array): string {
  const start = times.find((time) => !Number.isNaN(time));
  const end = times.at(-1);
  // With missing times in front, a second to last one that is absent or NaN means that there is no
  // span to measure: [NaN, t] gives "Single point", and an empty list a dash.
  if (start === undefined || end === undefined || times.at(-2) === undefined || Number.isNaN(times.at(-2)))
    return times.length ? 'Single point' : '—';
  const seconds = Math.floor((end - start) / 1000);
  // Hours aren't split into days, and seconds are dropped once there are hours: 3725 seconds give
  // "1h 2m", 125 give "2m 5s" and 45 give "45s".
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  const span = hours ? `${hours}h ${minutes}m` : minutes ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
  return `${QelTimeFormat.formatLocalDateTime(start)} · ${span} span`;
}

async function exportPdf(): Promise<void> {
  const { api, showToast, operations, reveal } = context;
  const { session, events, mapClips } = recon;
  if (!session) return;
  if (events.count + mapClips.length === 0)
    return showToast('No events or map clips to export.', 'info', 3000);
  try {
    const answer = await api.reconExportPdf(session.id, getCurrentUser());
    // An answer that is neither a saved file nor has a reason ends without a message.
    if (isSavedOutput(answer)) {
      const { savedTo } = answer;
      // The message names only the last part of the path, split at either kind of slash:
      // "C:\cases\recon.pdf" gives "recon.pdf".
      const { tone, message } = savedOutputFeedback(answer, {
        saved: `PDF saved: ${savedTo.split(/[\\/]/).at(-1)}`,
        unverified: 'Recon PDF saved, but it could not be verified.',
        incomplete: 'Recon PDF saved; completion is incomplete.',
      });
      const action = reveal.folderButtonFor(savedTo);
      // Begun only once the host has answered, and finished at once, so the operation records a
      // result and shows no progress. Each tone but "success" is recorded as failed, still with
      // the button for the folder.
      const operationId = operations.begin({ kind: 'recon-pdf', title: 'Reconstruction PDF', quiet: true });
      if (tone === 'success') operations.complete(operationId, message, { action });
      else operations.fail(operationId, message, { action });
      showToast(message, tone, tone === 'success' ? 7000 : 9000, action);
    } else if (answer.reason) showToast(`Export failed: ${answer.reason}`, 'error', 6000);
  } catch (error) {
    showToast(`Export error: ${hostMessageOf(error)}`, 'error', 6000);
  }
}
