/*
 * Damages one table of a database, leaves a change to another in the write-ahead log, and takes
 * both through a snapshot and back.
 */
import assert from 'node:assert/strict';
import { closeSync, mkdtempSync, openSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase, prepareConnection } from '../../../db/sqlite-driver.ts';
import { restoreSafetySnapshot, takeSafetySnapshot } from './safety-snapshot.ts';

test('a damaged database comes back with the changes that only its write-ahead log holds', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'snapshot-'));
  const roots = { dataDir, evidenceRoot: join(dataDir, 'evidence'), restoreAuthDb: false };
  const dbPath = join(dataDir, 'qel.sqlite');
  const open = () => openSqliteDatabase(dbPath);
  const db = open();
  prepareConnection(db);
  db.exec('CREATE TABLE kept (x); CREATE TABLE lost (x); INSERT INTO lost VALUES (1)');
  // Moves everything into the database file, so that the damage below isn't hidden by good pages
  // in the log.
  db.pragma('wal_checkpoint(TRUNCATE)');
  const pageSize = Number(db.pragma('page_size', { simple: true }));
  const file = openSync(dbPath, 'r+');
  // Overwrites the start of the third page, which belongs to `lost`: with pages of 4096 bytes,
  // from offset 8192.
  writeSync(file, Buffer.alloc(100, 0xa7), 0, 100, 2 * pageSize);
  closeSync(file);
  const reader = open();
  reader.exec('BEGIN; SELECT * FROM kept'); // Until it ends, no checkpoint empties the log.
  db.exec("INSERT INTO kept VALUES ('newest')");
  // `reader` is still open, so this close isn't the last one and SQLite leaves the log in place.
  // The user database must not be closed here.
  const close = { 'qel.sqlite': () => db.close(), 'qel-auth.sqlite': assert.fail };
  const safetyDir = await takeSafetySnapshot({ ...roots, key: null, close });
  reader.close();

  await restoreSafetySnapshot(safetyDir, roots);
  const restored = open();
  assert.equal(restored.prepare('SELECT x FROM kept').pluck().get(), 'newest');
  assert.throws(() => restored.prepare('SELECT x FROM lost').all(), { code: 'SQLITE_CORRUPT' });
  restored.close();
});
