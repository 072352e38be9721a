/*
 * Lets the user correct each log's clock offset and precedence, and shows the log's first time
 * with and without the offset. Rows are drawn from the shared `recon` state whenever it changes or
 * a tab is shown, but only while the align tab is open. An edited field goes through `storeField`
 * to `changeSource`, and the log is then reloaded.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import { codeOf } from '../../../src/shared/errors.ts';
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { formatLocalDateLabel, toLocalParts } from '../../../src/shared/values/local-date.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { followReconSession, reloadSource } from '../records.ts';
import { onReconChanged, onTabShown, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { changeSource, drawSourceRows, showStored, sourceIdOf, storeField } from './source-rows.ts';

/** Align Logs: how far each log's clock was wrong, and which log comes first at equal times. */
export const qelReconAlign = Object.freeze({
  init(): void {
    onReconChanged(draw);
    onTabShown(draw);
    onMarkup('data-qel-change', {
      'recon-offset': (field: HTMLInputElement) => storeField(field, () => storeOffset(field)),
      'recon-precedence': (field: HTMLInputElement) =>
        storeField(field, async () => {
          const sourceId = sourceIdOf(field);
          // The fraction is cut off, not rounded: 2.7 is sent as 2.
          await changeSource(sourceId, { sourcePrecedence: Math.trunc(Number(field.value)) });
          await reloadSource(sourceId);
        }),
    });
  },
});

async function storeOffset(field: HTMLInputElement): Promise<void> {
  const sourceId = sourceIdOf(field);
  // Taken before the first await, so that the checks below compare with the session in which the
  // edit began.
  const isSame = followReconSession();
  showStatus('Recalculating timestamps…', 'info', 1200);
  // The offset noted on the field goes along with the new one, as the basis for the refusal
  // handled below.
  const expected = { timeOffsetSeconds: Number(field.dataset.seen) };
  try {
    await changeSource(sourceId, { timeOffsetSeconds: Number(field.value), expected });
  } catch (error) {
    // Only this refusal calls for fresh rows, since the offset shown is out of date. The error is
    // thrown on in any case, so `storeField` learns of the failure.
    if (codeOf(error) === 'QEL_CHANGED_MEANWHILE' && isSame()) await reloadSource(sourceId);
    throw error;
  }
  // The offset is stored by now; only the reload and the message are dropped when another session
  // is open.
  if (!isSame()) return;
  await reloadSource(sourceId);
  showStatus('Offset applied.', 'success', 2000);
}

function draw(): void {
  if (recon.tab !== 'align') return;
  el('recon-align-intro').hidden = !recon.sources.length;
  el('recon-align-empty').hidden = recon.sources.length > 0;
  const firstTimes = firstTimeOfEachSource();
  drawSourceRows(el('recon-align-list'), rowFields, (row, source) => {
    // Relies on the order of the inputs in `rowFields`: offset first, precedence second.
    const [offset, precedence] = row.querySelectorAll('input');
    if (offset) showStored(offset, String(source.timeOffsetSeconds));
    if (precedence) showStored(precedence, String(source.sourcePrecedence));
    row.querySelector('.recon-align-times')?.replaceChildren(timesOf(source, firstTimes.get(source.id)));
  });
}

const gate = gateOf(reconChannels.reconSourceUpdate);

const rowFields = ({ sourceName }: ReconSource): readonly HTMLElement[] => [
  make(
    'label',
    { class: 'line' },
    make('input', {
      type: 'number',
      step: 'any',
      class: 'recon-offset-input',
      title: 'Time offset in seconds (positive = shift later)',
      'aria-label': `Time offset of ${sourceName} in seconds`,
      'data-qel-change': 'recon-offset',
      ...gate,
    }),
    'sec offset',
  ),
  make('div', { class: 'recon-align-times' }),
  make(
    'label',
    { class: 'line' },
    'Precedence:',
    make('input', {
      type: 'number',
      min: 0,
      max: 99,
      class: 'recon-precedence-input',
      title: 'Lower number = higher priority for same-second tie-breaking',
      'data-qel-change': 'recon-precedence',
      ...gate,
    }),
  ),
];

/** By the id of the log. */
function firstTimeOfEachSource(): ReadonlyMap<number, number> {
  const { sources, events } = recon;
  const times = new Map<number, number>();
  // Stops as soon as each log has a time; a log without one makes the loop run through all events.
  for (let row = 0; row < events.count && times.size < sources.length; row += 1) {
    const [sourceId = 0, time = Number.NaN] = [events.sourceId[row], events.time[row]];
    // Rows without a time are passed over, so a later row of the same log can still supply it.
    if (!Number.isNaN(time) && !times.has(sourceId)) times.set(sourceId, time);
  }
  return times;
}

function timesOf({ timeOffsetSeconds }: ReconSource, adjusted: number | undefined): HTMLElement {
  if (adjusted === undefined) return make('p', { class: 'muted' }, 'No events parsed yet.');
  // Event times already contain the offset, so the original is found by subtracting it. With an
  // offset of 90 seconds, 90000 ms come off, and an adjusted 10:01:30 shows 10:00:00 as its
  // original.
  return make(
    'dl',
    { class: 'facts' },
    make('dt', {}, 'Original:'),
    make('dd', {}, timeText(adjusted - timeOffsetSeconds * 1000)),
    make('dt', {}, 'Adjusted:'),
    make('dd', { class: timeOffsetSeconds ? 'recon-align-ts-changed' : 'muted' }, timeText(adjusted)),
  );
}

const timeText = (ms: number): string =>
  `${formatLocalDateLabel(ms, { month: '2-digit', day: '2-digit' })}, ${toLocalParts(ms).time}`;
