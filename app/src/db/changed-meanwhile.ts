import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { ChangesWanted, OthersChanges } from '../shared/cases/case-bundle.ts';
import { QelError } from '../shared/errors.ts';
import { QelTimeFormat } from '../shared/time-format.ts';
import { readRecord } from '../shared/values/read.ts';
import type { LogRow } from '../shared/workstream/audit-timeline.ts';
import { readJsonValue } from './json-columns.ts';
import type { OwnLogRows } from './own-log-rows.ts';

/** An audit row, with its metadata as a record. */
export type LoggedChange = Pick<LogRow, 'category' | 'message'> & {
  readonly meta: Readonly<Record<string, unknown>>;
};

/** Something that isn't any more as the page had shown it. */
export interface Conflict {
  /** What is so now, without a full stop. */
  readonly what: string;
  readonly field?: string;
}

export interface ConcurrentChanges {
  /** The id of the case's newest audit row: when it differs, the case has changed. 0 for a case without rows. */
  getNewestLogId(caseId: number): number;
  /** The actor's own changes count as well if they were made on another computer. */
  getOthersChanges(caseId: number, wanted: ChangesWanted & { readonly actor: string }): OthersChanges;
  /**
   * The refusal of a step that its user decided on what isn't so any more. It names every conflict: the user's next try
   * replaces them all. A single one may be given as its text. `isCause` finds the audit row of the other user's change,
   * newest first, so that the refusal can name it. Changes of the whole workspace have no case.
   */
  changedMeanwhile(
    caseId: number | null,
    conflicts: string | readonly Conflict[],
    isCause: (change: LoggedChange, field?: string) => boolean,
  ): QelError;
}

/** A change that its user hasn't seen is never further back. */
const MAX_ROWS = 1000;

export function createConcurrentChanges(db: Database, ownLogRows: OwnLogRows): ConcurrentChanges {
  const newestId = db
    .prepare<[caseId: number], number>('SELECT coalesce(max(id), 0) FROM logs WHERE case_id = ?')
    .pluck();
  const newestRows = db.prepare<[caseId: number | null, limit: number], LogRow>(
    'SELECT * FROM logs WHERE case_id IS ? ORDER BY id DESC LIMIT ?',
  );
  const rowsSince = db.prepare<[caseId: number, sinceLogId: number], LogRow>(
    'SELECT * FROM logs WHERE case_id = ? AND id > ? ORDER BY id DESC',
  );
  const getNewestLogId = (caseId: number): number => newestId.get(caseId) ?? 0;

  return {
    getNewestLogId,

    getOthersChanges(caseId, { sinceLogId, actor, startingWith = '', limit = MAX_ROWS }) {
      const newestLogId = getNewestLogId(caseId);
      const changes: LogRow[] = [];
      for (const row of rowsSince.iterate(caseId, sinceLogId)) {
        if (row.actor === actor && ownLogRows.has(row.id)) continue;
        if (!row.message?.startsWith(startingWith)) continue;
        changes.push(row);
        if (changes.length === limit) break;
      }
      return { newestLogId, changes };
    },

    changedMeanwhile(caseId, given, isCause) {
      const conflicts = typeof given === 'string' ? [{ what: given }] : given;
      // This user may have changed something else of the same record since.
      const rows = newestRows
        .all(caseId, MAX_ROWS)
        .toSorted((one, other) => Number(ownLogRows.has(one.id)) - Number(ownLogRows.has(other.id)));
      const causes = conflicts.map(({ field }) =>
        rows.find(({ category, message, meta_json }) =>
          isCause({ category, message, meta: readRecord(readJsonValue(meta_json)) }, field),
        ),
      );
      const told = conflicts.map(({ what }, place) => {
        const cause = causes[place];
        // The cause of several conflicts in a row is named once, behind the last of them.
        if (!cause || cause === causes[place + 1]) return what;
        return `${what} (${cause.actor}, ${QelTimeFormat.formatLocalDateTime(cause.ts)}: ${cause.message})`;
      });
      return new QelError(
        'QEL_CHANGED_MEANWHILE',
        `${told.join(', ')}. Nothing of yours was stored. Look at it as it is now, then decide again.`,
      );
    },
  };
}
