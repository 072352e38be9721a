import type { Database } from 'better-sqlite3-multiple-ciphers';
import { readId, readList, readRecord, readText } from '../../shared/values/read.ts';
import {
  SYSLOG_FETCH_DAYS,
  SYSLOG_FETCH_LIMIT,
  type SystemLogFilters,
  type SystemLogRow,
} from '../../shared/workstream/system-log.ts';
import { buildSystemLogSqlSearchExpression } from '../../shared/workstream/system-log-search.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { END_OF_LOG } from './audit-log.ts';

/** The log rows of all cases and of the workspace, newest first. The options are untrusted and are checked here. */
export interface SystemLog {
  listLogsSystem(options?: unknown): readonly SystemLogRow[];
  /** Selects by `ids` if any is valid, else by `filters`. The period applies to both. */
  listLogsSystemFiltered(options?: unknown): readonly SystemLogRow[];
  /** When the newest known backup of this database was made, or null without any. */
  getLastBackupTime(): string | null;
  /** Stores when the backup was made from which this database was restored: its own log ends before. */
  rememberRestoredBackup(createdAt: string): void;
}

const RESTORED_BACKUP_KEY = 'restored_backup_created_at';

/** The message of a backup's audit row. */
export const BACKUP_CREATED = 'Database backup created';
const IS_BACKUP = `message = '${BACKUP_CREATED}'`;
/** Without any backup, the search for the last one would otherwise go through the whole log. */
export const BACKUP_INDEX = `logs (ts) WHERE ${IS_BACKUP}` as const;

type Options = Readonly<Record<string, unknown>>;
type Period = { readonly start: string; readonly end: string };
type Bounds = Period & { readonly limit: number; readonly lastId: number };

const DEFAULT_LIMIT = 400;
const MAX_LIMIT = 50_000;
const NO_LIMIT = -1;

const selectRows = (condition: string): string => `
  SELECT l.*, c.case_no FROM logs l LEFT JOIN cases c ON c.id = l.case_id
  WHERE l.ts BETWEEN :start AND :end AND +l.id <= :lastId AND ${condition}
  ORDER BY l.ts DESC, l.id DESC LIMIT :limit`;

/**
 * Returns the rows that the options of `listLogsSystemFiltered` select, one by one: the whole history of a busy office
 * would fill the memory. `lastId` leaves out what has been written since.
 */
export function prepareSystemLogSelection(db: Database) {
  const byIds = db.prepare<[Bounds & { readonly ids: string }], SystemLogRow>(
    selectRows('l.id IN (SELECT value FROM json_each(:ids))'),
  );
  // SQLite's `lower` folds only A to Z, so a search for "Örjan" would miss rows that the view shows.
  const byFilters = db.prepare<[Bounds & SystemLogFilters], SystemLogRow>(
    selectRows(`
      (:category = '' OR l.category = :category COLLATE NOCASE)
      AND (:user = '' OR l.actor = :user)
      AND (:level = '' OR l.level = :level COLLATE NOCASE)
      AND (:query = '' OR qel_unicode_includes(${buildSystemLogSqlSearchExpression()}, :query))`),
  );

  return (given: unknown, lastId = Number.MAX_SAFE_INTEGER): IterableIterator<SystemLogRow> => {
    const options = readRecord(given);
    const allHistory = options.allHistory === true;
    const limit = allHistory ? NO_LIMIT : readLimit(options.limit, SYSLOG_FETCH_LIMIT);
    const bounds = { ...readPeriod(options, allHistory), limit, lastId };
    const ids = [...new Set(readList(options.ids).map(readId).filter(Boolean))].slice(0, SYSLOG_FETCH_LIMIT);
    return ids.length
      ? byIds.iterate({ ...bounds, ids: JSON.stringify(ids) })
      : byFilters.iterate({ ...bounds, ...readFilters(readRecord(options.filters)) });
  };
}

export function createSystemLog({ db, statements }: CaseUnit): SystemLog {
  const selectLogs = prepareSystemLogSelection(db);
  const lastBackup = db
    // With the plus, SQLite doesn't take the index of cases.
    .prepare<[], string | null>(`SELECT max(ts) FROM logs WHERE ${IS_BACKUP} AND +case_id IS NULL`)
    .pluck();

  return {
    getLastBackupTime() {
      const restored = statements.stmtGetMeta.get(RESTORED_BACKUP_KEY)?.value ?? '';
      const logged = lastBackup.get() ?? '';
      return [restored, logged].sort().at(-1) || null;
    },

    rememberRestoredBackup: (createdAt) => void statements.stmtSetMeta.run(RESTORED_BACKUP_KEY, createdAt),

    listLogsSystem(given) {
      const options = readRecord(given);
      const { start, end } = readPeriod(options, false);
      return statements.stmtListLogsSystem.all(start, end, readLimit(options.limit, DEFAULT_LIMIT));
    },

    listLogsSystemFiltered: (options) => [...selectLogs(options)],
  };
}

function readPeriod({ startIso, endIso }: Options, allHistory: boolean): Period {
  const end = endIso ? Date.parse(readText(endIso)) : Date.now();
  const defaultStart = allHistory ? 0 : end - SYSLOG_FETCH_DAYS * 86_400_000;
  const start = startIso ? Date.parse(readText(startIso)) : defaultStart;
  if (Number.isNaN(start) || Number.isNaN(end)) throw new Error('The system log period is invalid.');
  return { start: new Date(start).toISOString(), end: endIso ? new Date(end).toISOString() : END_OF_LOG };
}

function readLimit(given: unknown, fallback: number): number {
  const limit = Number(readText(given));
  return limit > 0 ? Math.min(Math.max(Math.floor(limit), 1), MAX_LIMIT) : fallback;
}

const readFilters = ({ query, category, user, actor, level }: Options): SystemLogFilters => ({
  query: readText(query),
  category: readText(category),
  user: readText(user) || readText(actor),
  level: readText(level),
});
