/*
 * Fills one case with numbered findings, tasks and comments in bulk, so that tests can work with
 * long lists.
 */
import { inDatabase } from '../evidence/stored-items.ts';

/** Stores this many findings, as many overdue tasks and as many comments, numbered from 1. */
export function storeManyEntries(workspace: string, caseId: number, count: number): void {
  inDatabase(workspace, (db) => {
    const inserts = [
      `INSERT INTO findings (case_id, title, description, created_at) VALUES (?, 'Finding ' || ?, 'Seen on camera 2.', ?)`,
      `INSERT INTO tasks (case_id, title, due_date, created_at) VALUES (?, 'Task ' || ?, '2020-01-01', ?)`,
      `INSERT INTO comments (case_id, author, body, created_at) VALUES (?, 'R. Duarte', 'Comment ' || ?, ?)`,
    ].map((sql) => db.prepare(sql));
    for (let number = 1; number <= count; number += 1) {
      // The number is passed as minutes, and Date.UTC carries what exceeds 59 into the hours:
      // entry 120 gets 02:00, so a higher number is also newer.
      const time = new Date(Date.UTC(2026, 0, 1, 0, number)).toISOString();
      for (const insert of inserts) insert.run(caseId, String(number), time);
    }
  });
}
