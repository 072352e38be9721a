import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { LogRow } from './audit-timeline.ts';

/** The most rows that the System Logs view holds, and so the most ids that one request may name. */
export const SYSLOG_FETCH_LIMIT = 11_000;
/** The period of a listing that names no start. */
export const SYSLOG_FETCH_DAYS = 30;

export interface SystemLogRow extends LogRow {
  /** Null if the row has no case, or its case was purged. */
  readonly case_no: string | null;
}

/** An empty filter matches every row. Only `user` is case-sensitive. */
export interface SystemLogFilters {
  readonly query: string;
  readonly category: string;
  readonly user: string;
  readonly level: string;
}

export type SystemLogExport =
  | (GeneratedExport & { readonly count: number; readonly snapshotAt: string })
  | { readonly ok: false; readonly error: string }
  | { readonly ok: false; readonly canceled: true };
