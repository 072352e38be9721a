import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { unpackRows } from '../../shared/packed-rows.ts';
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
  await assert.rejects(rekey(dbPath, null, 'correct horse'), { code: 'SQLITE_BUSY' });
  live.db.close();
  await rekey(destination, null, 'correct horse');
  assert.throws(() => openSqliteDatabase(destination), { code: 'SQLITE_NOTADB' });
  await rekey(destination, 'correct horse', '');
  const copy = openSqliteDatabase(destination, { readonly: true });
  assert.equal(copy.prepare('SELECT case_no FROM cases').pluck().get(), 'CASE-1');
  copy.close();
});

test('a bundle whose evidence a worker has added is the one that the host would read', async () => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'jobs-')), 'qel.sqlite');
  const live = openQelDb({ dbPath });
  const caseId = live.createCase({ caseNo: 'CASE-1' });
  const add = live.db.prepare(
    "INSERT INTO evidence (case_id, item_type, original_name) VALUES (?, 'file', ?)",
  );
  for (let number = 0; number < 250; number += 1) add.run(caseId, `camera-${number}.jpg`);
  const bundle = live.getCaseBundle(caseId, { includeEvidence: false });
  assert.deepEqual(bundle?.evidence, []);
  const written = await runDatabaseJob('addEvidence', { dbPath, key: null, bundle });
  assert.deepEqual(unpackRows(JSON.parse(written)), live.getCaseBundle(caseId));
  live.db.close();
});
