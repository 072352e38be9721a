import type { LogRow } from '../../app/src/shared/workstream/audit-timeline.ts';
import { inDatabase } from '../evidence/stored-items.ts';

export type StoredLog = Partial<Omit<LogRow, 'id'>>;

/** Writes log rows of any date straight into the database of a running application. */
export function storeLogs(workspace: string, rows: readonly StoredLog[]): void {
  const defaults = {
    level: 'Audit',
    category: 'Case',
    case_id: null,
    actor: 'ana',
    message: '',
    meta_json: null,
  };
  inDatabase(workspace, (db) => {
    const insert = db.prepare(`
      INSERT INTO logs (ts, level, category, case_id, actor, message, meta_json)
      VALUES (:ts, :level, :category, :case_id, :actor, :message, :meta_json)`);
    for (const row of rows) insert.run({ ts: new Date().toISOString(), ...defaults, ...row });
  });
}

const START = Date.now();

/** Noon in UTC, so many days before the one on which the test began. */
export const daysAgo = (days: number): string =>
  `${new Date(START - days * 86_400_000).toISOString().slice(0, 10)}T12:00:00.000Z`;
