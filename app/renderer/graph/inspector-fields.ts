/*
 * Turns the record behind a graph node into the labelled values that the inspector lists. fieldsOf
 * wraps the record in a read function, hands it to the entry of FIELDS for the node's type and
 * drops what comes back empty. The entries can therefore name columns that a record may lack, as
 * long as a missing value ends up as an empty string. Wording of amounts, dates and sizes is left
 * to the shared formatters.
 */
import type { GraphNode, GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { formatCurrency } from '../../src/shared/reports/loss-impact-summary.ts';
import { formatStatementTimestamp } from '../../src/shared/statements/entered-time.ts';
import { fmtBytes } from '../../src/shared/text.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { formatLocalDateLabel } from '../../src/shared/values/local-date.ts';
import { readText } from '../../src/shared/values/read.ts';

/** A label and its value; without a value, the field isn't shown. */
type Field = readonly [label: string, value: string];

/** Reads a column of the record. Of several, the first one that holds something. */
type Read = (...columns: readonly string[]) => string;

const WHOLE_DATE: Intl.DateTimeFormatOptions = { year: 'numeric', month: 'short', day: 'numeric' };

/**
 * Skips empty parts, so a vehicle with a year and a model but no make gets one space between them,
 * not two.
 */
const joined = (...parts: readonly string[]): string => parts.filter(Boolean).join(' ');
/**
 * Pads to a least width and never cuts: with the prefix EV- and four digits, 7 becomes EV-0007 and
 * 12345 becomes EV-12345.
 */
const numbered = (prefix: string, value: string, digits: number): string =>
  `${prefix}${value.padStart(digits, '0')}`;

/**
 * An empty text is returned as it is and doesn't reach the formatter, so the field is dropped
 * later.
 */
const timeOf = (text: string): string => text && QelTimeFormat.formatLocalDateTime(text);

/**
 * The rows that files and evidence share. The stored name appears only where it differs from the
 * original one, and a physical item has no size. Files pass no evidence type, which removes that
 * row.
 */
const filed = (read: Read, evidenceType = ''): readonly Field[] => [
  ['Stored Name', read('stored_name') === read('original_name') ? '' : read('stored_name')],
  ['Evidence Type', evidenceType],
  ['Doc Type', read('doc_type')],
  ['Priority Tag', read('priority_tag')],
  ['Size', read('item_type') === 'physical' ? '' : fmtBytes(read('size_bytes'))],
  ['Added', formatLocalDateLabel(read('created_at'), WHOLE_DATE)],
];

/**
 * The order of the entries is the order on the screen. The key type demands an entry for each
 * GraphNodeType, so a new type doesn't compile until its fields are given here. The label of the
 * node steps in where the record has no name of its own.
 */
const FIELDS: Readonly<Record<GraphNodeType, (read: Read, label: string) => readonly Field[]>> = {
  case: (read) => [
    ['Case Number', read('case_no')],
    ['Title', read('title')],
    ['Description', read('description')],
    ['Case Type', read('type')],
    ['Priority', read('priority')],
    ['Status', read('status')],
    ['Lead Investigator', read('investigator')],
    ['Opened', formatLocalDateLabel(read('opened_at'), WHOLE_DATE)],
    ['Secondary Investigator', read('secondary_investigator')],
    ['Police Reference', read('police_ref')],
  ],
  person: (read, label) => [
    ['Full Name', joined(read('first_name'), read('last_name')) || label],
    ['Role', read('role')],
    ['Phone', read('phone')],
    ['Email', read('email')],
  ],
  vehicle: (read) => [
    ['Plate', read('plate', 'license_plate')],
    ['Make / Model', joined(read('year'), read('make'), read('model'))],
    ['Color', read('color')],
    ['VIN', read('vin')],
    ['Registration', read('registration')],
    ['Notes', read('notes')],
  ],
  organization: (read, label) => [
    ['Name', read('name') || label],
    ['Type', read('org_type', 'type')],
    ['Contact', read('contacts', 'contact_name', 'contact')],
    ['Phone', read('phone')],
    ['Address', read('address')],
  ],
  address: (read) => [
    ['Street', read('street')],
    ['City', read('city')],
    ['Province / State', read('province')],
    ['Type', read('place_type', 'type')],
    ['Notes', read('notes')],
  ],
  // An empty value counts as 0 and a text that is no number as NaN; both are falsy and leave the
  // field out, while 0.1 is formatted.
  asset: (read, label) => [
    ['Name', read('name') || label],
    ['Asset #', read('asset_number')],
    ['Type', read('type')],
    ['Serial', read('serial')],
    ['Value', Number(read('value')) ? formatCurrency(Number(read('value'))) : ''],
  ],
  alarm: (read, label) => [
    ['Device Name', read('device_name') || label],
    ['Device Type', read('device_type')],
    ['Device ID / Label', read('device_identifier')],
    ['Event Time', timeOf(read('event_at'))],
    ['Response', read('response_type')],
    ['Notes', read('notes')],
  ],
  file: (read, label) => [['File Name', read('original_name', 'stored_name') || label], ...filed(read)],
  evidence: (read, label) => [
    ['Evidence ID', numbered('EV-', read('id'), 4)],
    ['Label', read('original_name', 'stored_name') || label],
    ...filed(read, read('item_type') === 'physical' ? 'Physical Evidence' : 'Digital Evidence'),
  ],
  statement: (read) => [
    ['Statement', numbered('STM-', read('statement_number'), 3)],
    ['Revision', numbered('R', read('revision_number'), 2)],
    ['Provider', read('provider_name')],
    ['Provider Role', read('provider_role')],
    ['Form', read('statement_form')],
    ['Status', read('status')],
    ['Taken', read('taken_at') && formatStatementTimestamp(read('taken_at'))],
  ],
  tag: (_read, label) => [['Tag', label]],
  phone: (read, label) => [
    ['Phone Number', read('number') || label],
    ['Carrier', read('carrier')],
    ['Type', read('phone_type', 'type')],
  ],
  // Without an @ in the address there is no second part, and the domain is left out.
  email: (read, label) => {
    const address = read('email') || label;
    return [
      ['Email Address', address],
      ['Domain', address.split('@')[1] ?? ''],
    ];
  },
};

/** What the record says about itself. */
export function fieldsOf({ type, label, data, caseCount }: GraphNode): readonly Field[] {
  // Columns are tried in the order given, and an empty text passes on to the next. Control
  // characters are made visible here, once for all columns that the entries read.
  const read: Read = (...columns) =>
    showHiddenControls(columns.map((column) => readText(data[column])).find(Boolean) ?? '');
  const fields = FIELDS[type](read, label);
  // The count belongs to the node and not to its record, so read can't supply it.
  const count: Field[] = type === 'tag' ? [['Used in Cases', String(caseCount)]] : [];
  // Also drops a bare 0, so a tag that is used in no case shows no count.
  return [...fields, ...count].filter(([, value]) => value && value !== '0');
}
