/*
 * Tests opening, rekeying and copying SQLite files on disk, both plain and encrypted. `beforeEach`
 * points the shared `folder` and `file` at a fresh temporary place, where `createNotes` makes a
 * database with one row and leaves it open for the test to close. `readNotes` checks a file
 * through a connection of its own, which it closes even when the read fails.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { openSqliteDatabase, rekeySqliteDatabase } from './sqlite-driver.ts';
import { createConsistentSqliteSnapshot } from './sqlite-snapshot.ts';

let folder: string;
let file: string;
beforeEach(() => {
  // The apostrophe in the folder name would end an SQL text literal early if a path were put into
  // a statement without escaping.
  folder = mkdtempSync(join(tmpdir(), "it's-"));
  file = join(folder, 'notes.sqlite');
});

function createNotes(key?: string) {
  const db = openSqliteDatabase(file, { key });
  db.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");
  return db;
}

const readNotes = (path: string, key?: string): unknown[] => {
  const db = openSqliteDatabase(path, { key, readonly: true, fileMustExist: true });
  try {
    return db.prepare('SELECT text FROM notes').pluck().all();
  } finally {
    db.close();
  }
};

describe('a database file', () => {
  test('opens only with its own passphrase, through every change of it', () => {
    const db = createNotes();
    // `wrong` is the key that the row before has set, so each pass also shows that the previous
    // passphrase has stopped working. The first pass tries no key, as the file began without one.
    for (const [key, wrong] of [
      ["it's a 'secret'", undefined],
      ['another', "it's a 'secret'"],
      ['', 'another'],
    ] as const) {
      rekeySqliteDatabase(db, key);
      assert.deepEqual(readNotes(file, key), ['kept']);
      assert.throws(() => readNotes(file, wrong), { code: 'SQLITE_NOTADB' });
    }
    assert.deepEqual(readNotes(file), ['kept']);
    db.close();
  });

  test('is not held open when it turns out unreadable', { skip: process.platform !== 'linux' }, () => {
    createNotes('secret').close();
    // Linux lists the open files of a process in this folder, hence the skip elsewhere. Listing it
    // opens a descriptor too, but does so in both counts, so any difference comes from a failed
    // attempt that kept its file open.
    const held = (): number => readdirSync('/proc/self/fd').length;
    const before = held();
    for (const key of [undefined, '', 'wrong', 'zero\0character']) {
      assert.throws(() => openSqliteDatabase(file, { key }));
    }
    assert.equal(held(), before);
  });

  test('stays unread when the caller asks for that', () => {
    writeFileSync(file, 'no database at all');
    // Opening succeeds although the file is no database; the error comes only when the first
    // statement is prepared.
    const db = openSqliteDatabase(file, { validate: false });
    assert.throws(() => db.prepare('SELECT 1 FROM sqlite_master'), { code: 'SQLITE_NOTADB' });
    db.close();
  });
});

describe('a snapshot', () => {
  test('holds what is still only in the write-ahead log, and replaces an older copy with its journals', () => {
    const db = createNotes();
    db.pragma('journal_mode = WAL');
    db.exec("INSERT INTO notes VALUES ('new')");
    const copy = join(folder, 'new folder', 'copy.sqlite');
    createConsistentSqliteSnapshot(db, copy);
    // A write-ahead log left beside the older copy doesn't belong to the new one, yet SQLite looks
    // for it under that name when the copy is opened. The spaces around the path below show that
    // it is trimmed.
    writeFileSync(`${copy}-wal`, 'stale');
    const { filePath, sizeBytes } = createConsistentSqliteSnapshot(db, ` ${copy} `);
    assert.deepEqual(readNotes(copy), ['kept', 'new']);
    assert.deepEqual([filePath, sizeBytes], [copy, readFileSync(copy).length]);
    db.close();
  });

  test('of an encrypted database opens with the same passphrase', () => {
    const db = createNotes('secret');
    const copy = join(folder, 'copy.sqlite');
    createConsistentSqliteSnapshot(db, copy);
    assert.deepEqual(readNotes(copy, 'secret'), ['kept']);
    assert.throws(() => readNotes(copy), { code: 'SQLITE_NOTADB' });
    db.close();
  });

  test('that fails leaves no copy behind', () => {
    const db = createNotes();
    const copy = join(folder, 'copy.sqlite');
    // SQLite refuses to VACUUM inside a transaction, so this open one makes the snapshot fail
    // after its destination has been accepted.
    db.exec('BEGIN');
    assert.throws(() => createConsistentSqliteSnapshot(db, copy), {
      code: 'QEL_SQLITE_SNAPSHOT_FAILED',
      message: /^Unable to create a consistent SQLite snapshot: cannot VACUUM/,
    });
    assert.equal(existsSync(copy), false);
    for (const nowhere of ['  ', '/']) {
      assert.throws(() => createConsistentSqliteSnapshot(db, nowhere), /A valid SQLite snapshot destination/);
    }
    db.close();
    assert.throws(() => createConsistentSqliteSnapshot(db, copy), /An open SQLite database is required/);
  });
});
