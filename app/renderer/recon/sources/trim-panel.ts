/*
 * Shows and stores the start and end of the incident and of each log. A changed field goes through
 * `storeField`, which runs the store function given here and brings the stored value back if it
 * throws. Values travel as UTC instants but are typed in local time, so `instantOf` converts on
 * the way out and `fill` on the way in.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import { lastMomentOf } from '../../../src/shared/time-format.ts';
import { formatLocalDateTimeInput } from '../../../src/shared/values/local-date.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { reloadRecon, storeInSession } from '../records.ts';
import { onReconChanged, onTabShown, recon, timeOf } from '../state.ts';
import { changeSource, drawSourceRows, showStored, sourceIdOf, storeField } from './source-rows.ts';

/** Trim Time: the window of the incident, and one for each log. */
export const qelReconTrim = Object.freeze({
  init(): void {
    onReconChanged(draw);
    // `draw` does nothing on other tabs, so opening this one has to catch up. `showTab` sets
    // `recon.tab` before it calls the listeners.
    onTabShown(draw);
    onMarkup('data-qel-change', {
      'recon-incident-window': (field: HTMLInputElement) =>
        storeField(field, async () => {
          const bound = field.name === 'start' ? 'incidentStart' : 'incidentEnd';
          if (recon.session) await storeInSession(recon.session.id, { [bound]: instantOf(field) });
        }),
      'recon-source-window': (field: HTMLInputElement) =>
        storeField(field, async () => {
          const bound = field.name === 'start' ? 'activeStart' : 'activeEnd';
          await changeSource(sourceIdOf(field), { [bound]: instantOf(field) });
          // `changeSource` only sends the patch; `recon.sources` holds the old bound until this
          // reload.
          await reloadRecon('sources');
        }),
    });
  },
});

/** Null for an empty field, which removes the bound. Of an hour that clocks repeat, both are in the window. */
function instantOf({ name, value }: HTMLInputElement): string | null {
  const time = timeOf(value);
  // Compared with null because 0 is a valid time. In Berlin, 02:30 on 2024-10-27 happens twice: a
  // start is parsed as the first, 00:30 UTC, and already covers both, so only an end needs
  // `lastMomentOf`.
  return time === null ? null : new Date(name === 'end' ? lastMomentOf(time) : time).toISOString();
}

function draw(): void {
  if (recon.tab !== 'trim') return;
  const { session, sources } = recon;
  fill(el('recon-incident-window'), session?.incidentStart, session?.incidentEnd);
  el('recon-source-windows').hidden = !sources.length;
  drawSourceRows(el('recon-trim-list'), rowFields, (row, { activeStart, activeEnd }) =>
    fill(row, activeStart, activeEnd),
  );
}

function fill(row: HTMLElement, ...bounds: readonly (string | null | undefined)[]): void {
  // Fields and bounds are matched by position, so the start has to be the first input of a row, as
  // in `rowFields`.
  row.querySelectorAll('input').forEach((field, index) => {
    showStored(field, formatLocalDateTimeInput(bounds[index] ?? ''));
  });
}

const rowFields = ({ sourceName }: ReconSource): readonly HTMLElement[] =>
  (['From', 'To'] as const).map((label) =>
    make(
      'label',
      { class: 'recon-trim-field' },
      label,
      make('input', {
        type: 'datetime-local',
        name: label === 'From' ? 'start' : 'end',
        'aria-label': `${label}, ${sourceName}`,
        'data-qel-change': 'recon-source-window',
        ...gateOf(reconChannels.reconSourceUpdate),
      }),
    ),
  );
