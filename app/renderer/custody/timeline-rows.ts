/*
 * Turns custody events, and the gaps between them, into the list items of a timeline. Each event
 * is first described as a record of texts, from which the helpers pick the headline, the alert and
 * the facts. They depend on the row keys and the wording of that record, so a change there can
 * change what is shown here. What outlasts a row is the caller's set of open event ids, which lets
 * a rebuilt row open its details again.
 */
import type { CustodyEvent } from '../../src/shared/custody/custody-event.ts';
import {
  type CustodyGap,
  type CustodyRecord,
  describeCustodyEvent,
  TRANSITION_ARROW,
} from '../../src/shared/custody/custody-record-format.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { make } from '../page/elements.ts';
import { fact, formatCustodyTime, stateClass, warningText } from './custody-display.ts';

export const gapRow = ({ from, to, days }: CustodyGap): HTMLElement =>
  make(
    'li',
    {
      class: 'timeline-gap',
      title: `No custody events recorded between ${formatCustodyTime(from)} and ${formatCustodyTime(to)}`,
    },
    `No recorded custody events for ${days} days`,
  );

/** `openIds` holds the events whose details are open; the row keeps it up to date. */
export function eventRow(event: CustodyEvent, sequenceNumber: number, openIds: Set<number>): HTMLElement {
  const record = describeCustodyEvent(event, { formatTime: formatCustodyTime });
  const [day, time] = cocRowWhen(event.createdAt);
  const details = make(
    'details',
    { open: openIds.has(event.id) },
    make('summary', {}, 'Details'),
    make('dl', { class: 'facts' }, ...factsOf(record, event.createdAt)),
  );
  details.addEventListener('toggle', () => {
    // The browser sends toggle some time after the change, so it can arrive for a row that has
    // since been replaced. Such a row must not overwrite the choice kept in openIds.
    if (details.isConnected) openIds[details.open ? 'add' : 'delete'](event.id);
  });
  return make(
    'li',
    { class: `timeline-entry ${stateClass(record.stateKey)}` },
    make('span', { class: 'timeline-dot' }),
    make('div', { class: 'timeline-when', title: record.recordedAt }, day, make('span', {}, time)),
    make(
      'div',
      {},
      make(
        'div',
        { class: 'timeline-title' },
        make('span', {}, `#${sequenceNumber}`),
        ` ${record.eventLabel}`,
      ),
      make('div', { class: 'coc-headline' }, ...isolated(headlineOf(record))),
      alertOf(record),
      details,
    ),
    record.stateLabel && make('span', { class: 'chip' }, record.stateLabel),
  );
}

/** The short day, with the year unless it is this one, and the time. */
function cocRowWhen(createdAt: string): [day: string, time: string] {
  const time = QelTimeFormat.formatLocalTime(createdAt, { includeSeconds: true, fallback: '' });
  // Leaves before the date is formatted, as an unreadable one would be shown as 'Invalid Date'.
  if (!time) return ['', ''];
  const date = new Date(createdAt);
  // An undefined year option leaves the year out. Both years are taken in local time, like the day
  // shown beside them.
  const year = date.getFullYear() === new Date().getFullYear() ? undefined : 'numeric';
  return [date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year }), time];
}

/** The custodian, else the location. If only the location changed, the location is the news. */
function headlineOf({ rows }: CustodyRecord): string {
  // Custody comes first and so wins when both values are news. A missing row adds nothing to the
  // list.
  const values = ['custody', 'location'].flatMap((key) => rows.find((row) => row.key === key)?.value ?? []);
  // The suffixes must match the record's wording exactly. With custody 'Lab (unchanged)' and
  // location 'B-12' the headline is 'B-12'; if both are unchanged it is 'Lab (unchanged)', and
  // without either row it is empty.
  return values.find((value) => !/ \((unchanged|last recorded)\)$/.test(value)) ?? values[0] ?? '';
}

/**
 * Each side gets its own bdi, so a name written from right to left can't reorder the arrow or the
 * other side. A value without an arrow gives one bdi.
 */
const isolated = (value: string): (Node | string)[] =>
  value
    .split(TRANSITION_ARROW)
    .flatMap((side, index) => [index ? TRANSITION_ARROW : '', make('bdi', {}, side)]);

function alertOf({ exception, integrity }: CustodyRecord): HTMLElement | '' {
  // An exception is reported whatever the tone is, and its reason takes precedence over the
  // general warning.
  if (!exception && integrity.tone !== 'warning') return '';
  const text = exception
    ? `Recorded with a failed check: ${exception.reason}`
    : 'Integrity check needs review';
  return make('div', { class: 'coc-alert' }, warningText(text));
}

function factsOf(record: CustodyRecord, createdAt: string): HTMLElement[] {
  // Each fact is a list of elements and a fact left out is an empty list, so the one flat at the
  // end gives the children of the dl.
  const { integrity, exception, occurredAt, notes } = record;
  // The element keeps the recorded value as its machine-readable time, while the reader sees the
  // formatted text.
  const recordedAt = make('time', { datetime: createdAt }, record.recordedAt);
  return [
    fact('Recorded', recordedAt, ` by ${record.actor || 'an unrecorded user'}`),
    occurredAt ? fact('Occurred', occurredAt) : [],
    // The chip already names the state, so its row is shown only for a change.
    record.rows
      .filter(({ key, value }) => key !== 'state' || value.includes(TRANSITION_ARROW))
      .flatMap(({ label, value }) => fact(label, ...isolated(value))),
    fact(
      'Integrity',
      integrity.tone === 'warning' ? warningText(integrity.summary) : integrity.summary,
      integrity.interval ? make('span', { class: 'block muted' }, integrity.interval) : '',
      integrity.detail
        ? make('details', {}, make('summary', {}, 'Recorded check details'), integrity.detail)
        : '',
    ),
    exception
      ? fact(
          'Exception',
          warningText(exception.reason),
          ` (acknowledged by ${exception.actor}${exception.recordedAt ? ` at ${exception.recordedAt}` : ''})`,
        )
      : [],
    notes ? fact('Notes', make('span', { class: 'coc-notes' }, notes)) : [],
  ].flat();
}
