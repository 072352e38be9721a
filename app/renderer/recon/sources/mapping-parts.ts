import type {
  DateOrderInference,
  FirstLogTime,
  ReconCandidateMapping,
} from '../../../src/shared/recon/recon-answers.ts';
import type { DateOrder } from '../../../src/shared/recon/recon-records.ts';
import { excerptAt } from '../../../src/shared/text.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { icon, make } from '../../page/elements.ts';

/** A log's columns while the user maps them. */
export interface Mapping {
  readonly sourceId: number;
  readonly headers: readonly string[];
  /** How sure the host's guess of each column is, from 0 to 1. */
  readonly confidence: Readonly<Record<string, number>>;
  /** The first rows of the log. */
  readonly preview: readonly Readonly<Record<string, string>>[];
  readonly previewError: string;
  dateOrderInference: DateOrderInference;
  /** How the host reads the log's first time with this mapping; a sentence if it can't tell. */
  firstTime: FirstLogTime | string | null;
  /** Among these the user must choose for times that name none. */
  readonly timeZones: readonly string[];
  /** The one of them in which the log was read before; '' if there is none. */
  readonly readIn: string;
  /** The field of each mapped column. */
  readonly fields: Record<string, string>;
  /** '' until the user has chosen. */
  dateOrder: DateOrder | '';
  timeZone: string;
  expected?: ReconCandidateMapping['expected'];
}

/** The fields of an event, with their names in the lists and above the preview. */
const FIELDS: readonly (readonly [field: string, label: string, shortLabel: string])[] = [
  ['timestamp', 'Timestamp (date + time)', 'Timestamp'],
  ['_time_part', 'Time part (pairs with Timestamp date col)', 'Time Part'],
  ['_half_day', 'AM / PM (pairs with the time)', 'AM / PM'],
  ['event_type', 'Event Type', 'Event Type'],
  ['description', 'Description / Message', 'Description'],
  ['source_system', 'Source System / Panel', 'Source System'],
  ['device', 'Device / Door / Camera', 'Device'],
  ['person', 'Person / User / Badge', 'Person'],
  ['location', 'Location / Zone / Floor', 'Location'],
  ['vehicle', 'Vehicle / Plate', 'Vehicle'],
  ['organization', 'Organization / Department', 'Org'],
];

const PREVIEW_COLUMNS = 8;
const PREVIEW_CHARACTERS = 26;

/** Whether the log has dates like 03/04/2024, which can't be read without the user's choice. */
const hasOpenDates = ({ dateOrderInference }: Mapping): boolean =>
  dateOrderInference === 'ambiguous' || dateOrderInference === 'conflict';

export const needsDateOrder = (mapping: Mapping): boolean =>
  (mapping.dateOrder === '' || mapping.dateOrder === 'auto') && hasOpenDates(mapping);

/** The log's times can't be read without it, because they name no zone. */
export const needsTimeZone = ({ timeZone, timeZones, firstTime }: Mapping): boolean =>
  timeZones.length > 0 && !timeZone && typeof firstTime === 'object' && Boolean(firstTime?.assumedTimeZone);

const DATE_ORDERS = [
  ['', 'Select date order...'],
  ['auto', 'Automatic (unambiguous dates only)'],
  ['dmy', 'Day / Month / Year (31/12/2026)'],
  ['mdy', 'Month / Day / Year (12/31/2026)'],
  ['ymd', 'Year / Month / Day (26/12/31)'],
] as const;

export function dateOrderSelect(mapping: Mapping, onChosen: () => void): HTMLSelectElement {
  const select = make(
    'select',
    { id: 'recon-date-order' },
    ...DATE_ORDERS.map(([value, label]) => make('option', { value, disabled: value === '' }, label)),
  );
  select.addEventListener('input', () => {
    mapping.dateOrder = select.value as DateOrder;
    onChosen();
  });
  return select;
}

/** Another column for the time may need an order, or no longer. */
export function showDateOrder(select: HTMLSelectElement, mapping: Mapping): void {
  const isOpen = hasOpenDates(mapping);
  if (isOpen && mapping.dateOrder === 'auto') mapping.dateOrder = '';
  select.ariaRequired = String(isOpen);
  for (const option of select.options) if (option.value === 'auto') option.disabled = isOpen;
  select.value = mapping.dateOrder;
}

export function timeZoneSelect(mapping: Mapping, onChosen: () => void): HTMLSelectElement {
  const { timeZones, readIn } = mapping;
  const whose = (zone: string) =>
    zone === timeZones[0] ? 'this computer' : zone === readIn ? 'this log' : 'other logs';
  const select = make(
    'select',
    { id: 'recon-time-zone' },
    make('option', { value: '', disabled: true }, 'Select time zone...'),
    ...timeZones.map((zone) => make('option', { value: zone }, `${zone} (${whose(zone)})`)),
  );
  select.value = mapping.timeZone;
  select.addEventListener('input', () => {
    mapping.timeZone = select.value;
    onChosen();
  });
  return select;
}

/** One row for each column, with the list of its fields. */
export function columnTable({ headers, fields, confidence }: Mapping, onMapped: () => void): HTMLElement {
  const rows = headers.map((header) => {
    const select = make(
      'select',
      { 'aria-label': `Field for ${header}` },
      make('option', { value: '' }, '--- Unmapped ---'),
      ...FIELDS.map(([value, label]) => make('option', { value, selected: value === fields[header] }, label)),
    );
    const match = make('td', {}, matchChip(fields[header], confidence[header] ?? 0));
    select.addEventListener('input', () => {
      if (select.value) fields[header] = select.value;
      else delete fields[header];
      match.replaceChildren(select.value ? chip('success', 'Chosen') : UNMAPPED());
      onMapped();
    });
    return make(
      'tr',
      {},
      make('td', { class: 'wide', title: header }, make('bdi', {}, header)),
      make('td', {}, select),
      match,
    );
  });
  const heads = ['Source Column', '-> Unified QEL Field', 'Match'].map((head) => make('th', {}, head));
  return make(
    'table',
    { class: 'table compact' },
    make('thead', {}, make('tr', {}, ...heads)),
    make('tbody', {}, ...rows),
  );
}

const chip = (tone: string, label: string) =>
  make('span', { class: `chip tone-${tone}` }, icon('circle'), label);
const CONFIDENT = () => chip('success', 'Confident');
const GUESSED = () => chip('warning', 'Guessed');
const UNMAPPED = () => chip('danger', 'Unmapped');

function matchChip(field: string | undefined, confidence: number): HTMLElement {
  if (!field) return UNMAPPED();
  if (field === '_time_part') return chip('warning', 'Time part');
  return confidence >= 0.85 ? CONFIDENT() : GUESSED();
}

export const matchLegend = (): HTMLElement =>
  make(
    'p',
    { class: 'toolbar muted' },
    ...[CONFIDENT(), 'auto-detected', GUESSED(), 'review recommended', UNMAPPED(), 'will not appear in feed'],
  );

/** What the host makes of the log's first time; nothing if the log could not be read at all. */
export function timestampPreview(mapping: Mapping): readonly HTMLElement[] {
  const { firstTime, previewError } = mapping;
  if (previewError) return [];
  const rows =
    firstTime === null || typeof firstTime === 'string'
      ? [['Parsed:', firstTime ?? 'No time found. The events will have no place on the timeline.']]
      : [
          ['Raw:', firstTime.text],
          ['Parsed:', readingOf(firstTime, mapping)],
          ...zoneRow(mapping, firstTime),
        ];
  return rows.flatMap(([label = '', text = '']) => [
    make('dt', {}, label),
    make('dd', {}, make('bdi', {}, text)),
  ]);
}

function readingOf({ readAs }: FirstLogTime, mapping: Mapping): string {
  if (needsDateOrder(mapping)) return 'Select the numeric date order first.';
  if (needsTimeZone(mapping)) return 'Select the time zone first.';
  return readAs
    ? QelTimeFormat.formatLocalDateTimeWithOffset(readAs, { includeSeconds: true })
    : "QEL can't read this time. Check the columns and the date order.";
}

function zoneRow(mapping: Mapping, { assumedTimeZone }: FirstLogTime): readonly (readonly string[])[] {
  if (!assumedTimeZone) return [];
  const reading = needsTimeZone(mapping) ? 'Select it below.' : `Read as ${assumedTimeZone}.`;
  return [['Time zone:', `The time names none. ${reading}`]];
}

export function previewTable({ headers, fields, preview }: Mapping): HTMLElement {
  const columns = headers.slice(0, PREVIEW_COLUMNS);
  const fieldOf = (header: string) =>
    FIELDS.find(([field]) => field === fields[header])?.[2] ?? fields[header] ?? 'unmapped';
  const heads = columns.map((header) =>
    make(
      'th',
      { title: header },
      make('bdi', {}, excerptAt(header, 0, PREVIEW_CHARACTERS)),
      make('br'),
      make('span', { class: 'muted' }, `-> ${fieldOf(header)}`),
    ),
  );
  const rows = preview.map((row) =>
    make(
      'tr',
      {},
      ...columns.map((header) =>
        make('td', { class: 'mono' }, make('bdi', {}, excerptAt(row[header] ?? '', 0, PREVIEW_CHARACTERS))),
      ),
    ),
  );
  return make(
    'table',
    { class: 'table compact' },
    make('thead', {}, make('tr', {}, ...heads)),
    make('tbody', {}, ...rows),
  );
}
