import type { DateOrderInference } from '../../../src/shared/recon/recon-answers.ts';
import type { DateOrder } from '../../../src/shared/recon/recon-records.ts';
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
  readonly dateOrderInference: DateOrderInference;
  /** The field of each mapped column. */
  readonly fields: Record<string, string>;
  /** '' until the user has chosen. */
  dateOrder: DateOrder | '';
}

/** The fields of an event, with their names in the lists and above the preview. */
const FIELDS: readonly (readonly [field: string, label: string, shortLabel: string])[] = [
  ['timestamp', 'Timestamp (date + time)', 'Timestamp'],
  ['_time_part', 'Time part (pairs with Timestamp date col)', 'Time Part'],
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

/** Dates like 03/04/2024 can't be read without the user's choice. */
export const needsDateOrder = ({ dateOrder, dateOrderInference }: Mapping): boolean =>
  (dateOrder === '' || dateOrder === 'auto') && ['ambiguous', 'conflict'].includes(dateOrderInference);

export function dateOrderSelect(mapping: Mapping): HTMLSelectElement {
  const isNeeded = needsDateOrder(mapping);
  const options = [
    ['', 'Select date order...', true],
    ['auto', 'Automatic (unambiguous dates only)', isNeeded],
    ['dmy', 'Day / Month / Year (31/12/2026)', false],
    ['mdy', 'Month / Day / Year (12/31/2026)', false],
  ] as const;
  const select = make(
    'select',
    { id: 'recon-date-order', 'aria-required': isNeeded && 'true' },
    ...options.map(([value, label, disabled]) =>
      make('option', { value, disabled, selected: value === mapping.dateOrder }, label),
    ),
  );
  select.addEventListener('input', () => {
    mapping.dateOrder = select.value as DateOrder;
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
    select.addEventListener('input', () => {
      if (select.value) fields[header] = select.value;
      else delete fields[header];
      onMapped();
    });
    return make(
      'tr',
      {},
      make('td', { class: 'wide', title: header }, make('bdi', {}, header)),
      make('td', {}, select),
      make('td', {}, matchChip(fields[header], confidence[header] ?? 0)),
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
  if (field === '_time_part') return chip('warning', 'Time part');
  if (confidence >= 0.85) return CONFIDENT();
  return confidence >= 0.5 ? GUESSED() : UNMAPPED();
}

export const matchLegend = (): HTMLElement =>
  make(
    'p',
    { class: 'toolbar muted' },
    ...[CONFIDENT(), 'auto-detected', GUESSED(), 'review recommended', UNMAPPED(), 'will not appear in feed'],
  );

/** The first time of the log as its columns are mapped now; nothing without one. */
export function timestampPreview({ fields, preview: [row] }: Mapping): readonly HTMLElement[] {
  // If several columns have the field, the host reads the last one.
  const columnOf = (field: string) => Object.keys(fields).findLast((header) => fields[header] === field);
  const [dates, times] = [columnOf('timestamp'), columnOf('_time_part')];
  const raw = [dates, times]
    .map((header) => (dates && header && row?.[header]) || '')
    .join(' ')
    .trim();
  if (!raw) return [];
  return [
    make('dt', {}, times ? 'Raw (date+time combined):' : 'Raw:'),
    make('dd', { class: 'mono' }, raw),
    make('dt', {}, 'Parsed:'),
    make('dd', {}, 'QEL validates this timestamp when the source is parsed.'),
  ];
}

export function previewTable({ headers, fields, preview }: Mapping): HTMLElement {
  const columns = headers.slice(0, PREVIEW_COLUMNS);
  const fieldOf = (header: string) =>
    FIELDS.find(([field]) => field === fields[header])?.[2] ?? fields[header] ?? 'unmapped';
  const heads = columns.map((header) =>
    make(
      'th',
      {},
      make('bdi', {}, header),
      make('br'),
      make('span', { class: 'muted' }, `-> ${fieldOf(header)}`),
    ),
  );
  const rows = preview.map((row) =>
    make(
      'tr',
      {},
      ...columns.map((header) =>
        make('td', { class: 'mono' }, make('bdi', {}, (row[header] ?? '').slice(0, PREVIEW_CHARACTERS))),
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
