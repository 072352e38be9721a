import type { Database } from 'better-sqlite3-multiple-ciphers';
import { QelError } from '../shared/errors.ts';
import { QelTimeFormat } from '../shared/time-format.ts';
import { readRecord } from '../shared/values/read.ts';
import type { LogRow } from '../shared/workstream/audit-timeline.ts';
import { readJsonValue } from './json-columns.ts';

/** An audit row, with its metadata as a record. */
export type LoggedChange = Pick<LogRow, 'category' | 'message'> & {
  readonly meta: Readonly<Record<string, unknown>>;
};

export interface ConcurrentChanges {
  /** The id of the case's newest audit row: when it differs, the case has changed. 0 for a case without rows. */
  getNewestLogId(caseId: number): number;
  /**
   * The refusal of a step that its user decided on what isn't so any more. `what` tells what is so now, without a full
   * stop. `isCause` finds the audit row of the other user's change, newest first, so that the refusal can name it.
   * Changes of the whole workspace have no case.
   */
  changedMeanwhile(caseId: number | null, what: string, isCause: (change: LoggedChange) => boolean): QelError;
}

/** A change that its user hasn't seen is never further back. */
const MAX_ROWS = 1000;

export function createConcurrentChanges(db: Database): ConcurrentChanges {
  const newestId = db
    .prepare<[caseId: number], number>('SELECT coalesce(max(id), 0) FROM logs WHERE case_id = ?')
    .pluck();
  const newestRows = db.prepare<[caseId: number | null, limit: number], LogRow>(
    'SELECT * FROM logs WHERE case_id IS ? ORDER BY id DESC LIMIT ?',
  );

  return {
    getNewestLogId: (caseId) => newestId.get(caseId) ?? 0,

    changedMeanwhile(caseId, what, isCause) {
      const cause = newestRows
        .all(caseId, MAX_ROWS)
        .find(({ category, message, meta_json }) =>
          isCause({ category, message, meta: readRecord(readJsonValue(meta_json)) }),
        );
      const by = cause
        ? ` (${cause.actor}, ${QelTimeFormat.formatLocalDateTime(cause.ts)}: ${cause.message})`
        : '';
      return new QelError(
        'QEL_CHANGED_MEANWHILE',
        `${what}${by}. Nothing of yours was stored. Look at it as it is now, then decide again.`,
      );
    },
  };
}
