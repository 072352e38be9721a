/*
 * Turns the untrusted options of a library request into an SQL condition with named values, and
 * writes and reads the cursor that marks where a page ended. Values from the request reach the SQL
 * as parameters, while the condition's text is put together from fixed pieces. Filter options that
 * don't fit are dropped, but a cursor that doesn't fit is refused, since a page from the wrong
 * place could skip or repeat items.
 */
import type { Untrusted } from '../../shared/channels/define.ts';
import { type EvidenceLibraryQuery, FILE_KINDS } from '../../shared/evidence/library.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { readJsonValue } from '../json-columns.ts';
import {
  DATE_KEY,
  FILE_KIND,
  HAS_NOTE,
  IS_FLAGGED,
  IS_IN_CUSTODY,
  IS_IN_OPEN_CASE,
  LOCAL_DATE,
  UTC_INSTANT,
} from './library-terms.ts';

export type LibraryOptions = Untrusted<EvidenceLibraryQuery>;
export type SortOrder = 'asc' | 'desc';

/** A condition on `evidence`, with the values of its named parameters. */
export interface LibraryFilter {
  readonly where: string;
  readonly values: Readonly<Record<string, string | number>>;
}

/** The last item of a page. */
export interface LibraryCursor {
  readonly date: string;
  readonly createdAt: string;
  readonly id: number;
  readonly sortDate: SortOrder;
}

/**
 * Checks the form only, so '2024-99-99' passes as a day.
 */
const DAY = /^\d{4}-\d\d-\d\d$/;
const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

const matching = (form: RegExp, value: unknown): string => form.exec(readText(value))?.[0] ?? '';

/** Every filter but the search text. An option that isn't understood is ignored. */
export function readLibraryFilter(options: LibraryOptions): LibraryFilter {
  // Values whose condition is left out stay in the object, as better-sqlite3 ignores named values
  // that a statement doesn't use.
  const values = {
    caseId: readId(options.caseId),
    fileType: FILE_KINDS.find((kind) => kind === options.fileType) ?? '',
    dateFrom: matching(DAY, options.dateFrom),
    dateTo: matching(DAY, options.dateTo),
    fromUtc: matching(INSTANT, options.dateFromUtc),
    toUtc: matching(INSTANT, options.dateToUtcExclusive),
  };
  // An end given as an instant is exclusive, while an end given as a day includes that day. When
  // an item's time yields no instant, `coalesce` falls back to comparing local dates.
  const conditions = [
    IS_IN_OPEN_CASE,
    values.caseId && 'case_id = :caseId',
    options.itemType === 'coc' && IS_IN_CUSTODY,
    values.fileType && `${FILE_KIND} = :fileType`,
    options.flag === 'flagged' && IS_FLAGGED,
    options.flag === 'hasComments' && HAS_NOTE,
    values.dateFrom &&
      (values.fromUtc
        ? `coalesce(${UTC_INSTANT} >= :fromUtc, ${LOCAL_DATE} >= :dateFrom)`
        : `${DATE_KEY} >= :dateFrom`),
    values.dateTo &&
      (values.toUtc
        ? `coalesce(${UTC_INSTANT} < :toUtc, ${LOCAL_DATE} <= :dateTo)`
        : `${DATE_KEY} <= :dateTo`),
  ];
  return { where: conditions.filter(Boolean).join(' AND '), values };
}

export const writeCursor = (cursor: LibraryCursor): string =>
  Buffer.from(JSON.stringify(cursor)).toString('base64url');

/** Returns null for the first page. The date key is whatever the item's time begins with, not always a date. */
export function readCursor(given: unknown, order: SortOrder): LibraryCursor | null {
  if (!given) return null;
  const json = Buffer.from(readText(given), 'base64url').toString();
  const { date, createdAt, id, sortDate } = readRecord(readJsonValue(json));
  // The order is checked too, because a position reached in ascending order marks a different
  // remainder in descending order; after a change of order, paging must start again without a
  // cursor.
  if (
    isTextUpTo(10, date) &&
    isTextUpTo(40, createdAt) &&
    typeof id === 'number' &&
    readId(id) &&
    sortDate === order
  ) {
    return { date, createdAt, id, sortDate: order };
  }
  throw new Error('Invalid Evidence Library cursor.');
}

/** Counts code points, as SQLite's `substr` does. */
const isTextUpTo = (length: number, value: unknown): value is string =>
  typeof value === 'string' && [...value].length <= length;
