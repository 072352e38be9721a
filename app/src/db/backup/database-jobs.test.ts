/*
 * Runs the copy and rekey jobs on real files in a temporary folder, following one case from the
 * live database into its copy, through encryption and back to plain text.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../qel-db.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import { runDatabaseJob } from './database-jobs.ts';

test('a database is copied while it is in use, and rekeyed once nobody uses it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'jobs-'));
  const [dbPath, destination] = [join(folder, 'qel.sqlite'), join(folder, 'copy.sqlite')];
  const live = openQelDb({ dbPath });
  live.createCase({ caseNo: 'CASE-1' });
  await runDatabaseJob('copyDatabase', { dbPath, key: null, destination });

  const rekey = (path: string, key: string | null, newKey: string) =>
    runDatabaseJob('rekeyDatabase', { dbPath: path, key, newKey });
  // `live` still has the file open, so the rekey has to fail instead of changing pages under it.
  await assert.rejects(rekey(dbPath, null, 'correct horse'), { code: 'SQLITE_BUSY' });
  live.db.close();
  await rekey(destination, null, 'correct horse');
  // Without a key an encrypted file isn't recognisable as a database, which shows that the rekey
  // took effect.
  assert.throws(() => openSqliteDatabase(destination), { code: 'SQLITE_NOTADB' });
  await rekey(destination, 'correct horse', '');
  const copy = openSqliteDatabase(destination, { readonly: true });
  assert.equal(copy.prepare('SELECT case_no FROM cases').pluck().get(), 'CASE-1');
  copy.close();
});
