import { setImmediate as nextTurn } from 'node:timers/promises';
import type { QelDb } from '../../db/qel-db.ts';
import type { LogRow } from '../../shared/workstream/audit-timeline.ts';

const ROWS_AT_ONCE = 2000;

/**
 * Reads the whole audit log of a case in steps, between which the host answers. The returned function adds what has come
 * in since, and returns all rows, newest first: call it together with the other reads of the case, which must agree.
 */
export async function readCaseLog(
  db: Pick<QelDb, 'listCaseLogAfter'>,
  caseId: number,
): Promise<() => readonly LogRow[]> {
  const rows: LogRow[] = [];
  /** Returns whether there may be more. */
  function readOn(): boolean {
    const next = db.listCaseLogAfter(caseId, rows.at(-1)?.id ?? 0, ROWS_AT_ONCE);
    rows.push(...next);
    return next.length === ROWS_AT_ONCE;
  }
  while (readOn()) await nextTurn();
  return () => {
    while (readOn());
    return rows.toReversed().sort((one, other) => compare(other.ts, one.ts) || other.id - one.id);
  };
}

/** As SQLite compares texts. */
const compare = (one: string, other: string): number => (one < other ? -1 : Number(one > other));
