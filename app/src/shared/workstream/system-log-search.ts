import type { SystemLogRow } from './system-log.ts';

/** The view and the full export search the same fields, in this order. */
const SEARCHED_FIELDS = ['ts', 'level', 'category', 'case_no', 'actor', 'message', 'meta_json'] as const;

/** The lower-case text that the page searches. */
export const buildSystemLogSearchText = (row: SystemLogRow): string =>
  SEARCHED_FIELDS.map((field) => row[field])
    .filter(Boolean)
    .join(' ')
    .toLowerCase();

/** The text that the host searches, for a query that joins `logs` as `l` and `cases` as `c`. */
export const buildSystemLogSqlSearchExpression = (): string =>
  SEARCHED_FIELDS.map((field) => `coalesce(${field === 'case_no' ? 'c' : 'l'}.${field}, '')`).join(
    " || ' ' || ",
  );
