/*
 * Checks that journals are matched to the right database, with and without encryption. Two
 * databases of different size each leave three journals, and all six are then judged by the
 * identity of one while the file of the other lies beside them.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { IDENTITY_BYTES, identityOf } from './first-page.ts';
import { isJournalOf } from './journal-owner.ts';
import { identifyNewDatabase, logFirstPage, openSqliteDatabase } from './sqlite-driver.ts';

for (const key of [null, 'a passphrase']) {
  test(`a journal belongs to the database that wrote it: ${key ? 'encrypted' : 'plain'}`, () => {
    const folder = mkdtempSync(join(tmpdir(), 'journals-'));
    /** Copies the journals of an open database: of a small change, with the first page, and of an unfinished large change. */
    function makeDatabase(name: string, rows: number, isNamed: boolean) {
      const path = join(folder, name);
      const copyOf = (ending: string, what: string) => {
        copyFileSync(path + ending, `${path}-${what}${ending}`);
        return `${path}-${what}${ending}`;
      };
      const db = openSqliteDatabase(path, { key });
      if (isNamed) identifyNewDatabase(db);
      db.exec('CREATE TABLE t (x)');
      const insert = db.prepare('INSERT INTO t VALUES (randomblob(3000))');
      for (let row = 0; row < rows; row++) insert.run();
      // With so small a cache, the 50 inserts don't fit in memory, and SQLite has to write the
      // rollback journal to disk before the transaction ends.
      db.pragma('cache_size = 5');
      db.exec('BEGIN; CREATE TABLE u (x)');
      for (let row = 0; row < 50; row++) insert.run();
      // Copied before the rollback, which ends the journal.
      const journals = [copyOf('-journal', 'unfinished')];
      db.exec('ROLLBACK');
      db.pragma('journal_mode = WAL');
      db.exec('UPDATE t SET x = 1 WHERE rowid = 1');
      journals.push(copyOf('-wal', 'small'));
      const file = copyOf('', 'then');
      // Both branches put the first page into the log, which the small update before did not need
      // to change.
      if (isNamed) logFirstPage(db);
      else db.exec('CREATE TABLE v (x)');
      journals.push(copyOf('-wal', 'first-page'));
      // Closing the last connection removes the log, so the copies must be made by now.
      db.close();
      return { file, journals, identity: identityOf(readFileSync(file).subarray(0, IDENTITY_BYTES)) ?? '' };
    }
    // The 30 and 3 rows make the file sizes differ, which is what decides for the log without a
    // first page.
    const ours = makeDatabase('ours', 30, false);
    const theirs = makeDatabase('theirs', 3, true);
    const areTheirs = (journals: string[]) =>
      journals.map((journal) => isJournalOf(theirs.identity, journal, ours.file));
    assert.deepEqual(areTheirs(theirs.journals), [true, true, true]);
    assert.deepEqual(areTheirs(ours.journals), [false, false, false]);
  });
}
