import { searchForm } from '../text.ts';
import type { SystemLogRow } from './system-log.ts';

/** The view and the full export search the same fields, in this order. */
const SEARCHED_FIELDS = ['ts', 'level', 'category', 'case_no', 'actor', 'message', 'meta_json'] as const;

/** The text that the page searches, in its search form. */
export const buildSystemLogSearchText = (row: SystemLogRow): string =>
  searchForm(
    SEARCHED_FIELDS.map((field) => row[field])
      .filter(Boolean)
      .join(' '),
  );

/** The text that the host searches, for a query that joins `logs` as `l` and `cases` as `c`. */
export const buildSystemLogSqlSearchExpression = (): string =>
  SEARCHED_FIELDS.map((field) => `coalesce(${field === 'case_no' ? 'c' : 'l'}.${field}, '')`).join(
    " || ' ' || ",
  );
