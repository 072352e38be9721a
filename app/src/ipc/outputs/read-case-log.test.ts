/*
 * Compares the stepwise read of a case log with one SQL query over the same table. Case 1 gets
 * 3555 of the 4000 rows, so the first read takes two steps of at most 2000.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readCaseLog } from './read-case-log.ts';
import { openExportWorkspace } from './test-export.ts';

test('the log of a case is read whole, newest first, with what comes in meanwhile', async (t) => {
  const { db } = openExportWorkspace();
  t.after(() => db.db.close());
  const insert = db.db.prepare(
    "INSERT INTO logs (ts, level, category, case_id, message) VALUES (?, 'Info', 'Case', ?, ?)",
  );
  // Rows of the same time, of another case, and of a computer whose clock runs behind.
  for (let row = 0; row < 4000; row++) insert.run(`2026-01-01T${row % 7}`, row % 9 ? 1 : 2, `Row ${row}`);
  const finish = await readCaseLog(db, 1);
  // Has the highest id but a time in the middle, so it must be sorted in, not just put first.
  insert.run('2026-01-01T3', 1, 'Late');
  const expected = db.db.prepare('SELECT * FROM logs WHERE case_id = 1 ORDER BY ts DESC, id DESC').all();
  assert.deepEqual(finish(), expected);
});
