/*
 * Checks that a database caught in the middle of a write survives an attempt with a wrong
 * passphrase. It copies the file with its rollback journal, then opens the copy with the wrong key
 * and with the right one.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { runDatabaseJob } from './backup/database-jobs.ts';
import { openSqliteDatabase, rekeySqliteDatabase } from './sqlite-driver.ts';

test('a wrong passphrase leaves a half-written database as it is, and the right one rolls it back', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'half-written-'));
  const [source, dbPath] = [join(folder, 'source.sqlite'), join(folder, 'qel.sqlite')];
  const db = rekeySqliteDatabase(openSqliteDatabase(source), 'correct horse');
  db.exec(`CREATE TABLE t (x); WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)
    INSERT INTO t SELECT printf('%0500d', 1) FROM n;`);
  db.pragma('cache_size = 10'); // Writes pages long before the transaction ends.
  db.exec("BEGIN; UPDATE t SET x = printf('%0500d', 2)");
  // The transaction must still be open here: closing first would roll it back and leave no journal
  // to copy.
  for (const ending of ['', '-journal']) copyFileSync(source + ending, dbPath + ending);
  db.close();

  await assert.rejects(runDatabaseJob('openDatabase', { dbPath, key: 'wrong horse' }), {
    code: 'SQLITE_NOTADB',
  });
  await runDatabaseJob('openDatabase', { dbPath, key: 'correct horse' });
  const restored = openSqliteDatabase(dbPath, { key: 'correct horse' });
  assert.equal(restored.pragma('integrity_check', { simple: true }), 'ok');
  // The unfinished update had ended the values in 2, so 2000 values ending in 1 show a complete
  // rollback.
  assert.equal(restored.prepare("SELECT count(*) FROM t WHERE x LIKE '%1'").pluck().get(), 2000);
  restored.close();
});
