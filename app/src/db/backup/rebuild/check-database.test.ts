/*
 * Runs the last checks of a restore on real SQLite files in temporary folders: one check for the
 * user database, one for the rebuilt case database. A case writes its file from SQL, may overwrite
 * the end of it, and then compares the thrown error or the returned notes with what is expected.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createUserTables } from '../../access/user-tables.ts';
import { openSqliteDatabase } from '../../sqlite-driver.ts';
import { validateAuthBackupDatabase, verifyLiveRestoredDatabase } from './check-database.ts';

/**
 * `prepare` runs before the SQL, so the SQL can change the tables it made. The database is closed
 * before the path is returned, because `damage` rewrites the bytes of the file.
 */
function writeDatabase(sql: string, prepare = (_db: ReturnType<typeof openSqliteDatabase>) => {}): string {
  const path = join(mkdtempSync(join(tmpdir(), 'check-')), 'db.sqlite');
  const db = openSqliteDatabase(path);
  prepare(db);
  db.exec(sql);
  db.close();
  return path;
}

/** Overwrites the file's last page. */
function damage(path: string): string {
  const file = readFileSync(path);
  writeFileSync(path, file.fill(0, file.length - 4096));
  return path;
}

test('a user database replaces the live one only if it is whole and runs nothing of its own', () => {
  const check = (sql: string) => validateAuthBackupDatabase(writeDatabase(sql, createUserTables));
  check('DROP TABLE retired_usernames'); // Earlier versions have none.
  // A view named auth_log doesn't stand in for the table. The dropped column gets past the table
  // check and shows up in the final SELECT on users.
  for (const [sql, message] of [
    ['DROP TABLE auth_log', /^Auth database is missing required table: auth_log$/],
    ['DROP TABLE auth_log; CREATE VIEW auth_log AS SELECT 1', /missing required table: auth_log$/],
    ['ALTER TABLE users DROP COLUMN role', /no such column: role/],
    [
      'CREATE TRIGGER keep AFTER UPDATE ON users BEGIN UPDATE users SET password_hash = OLD.password_hash; END',
      /^Auth database contains an unexpected trigger keep\.$/,
    ],
  ] as const) {
    assert.throws(() => check(sql), { message }, sql);
  }
  // The table made last has its page at the end of the file, so the damage hits that one and not
  // the user tables.
  const damaged = damage(
    writeDatabase('CREATE TABLE last (id); INSERT INTO last VALUES (1)', createUserTables),
  );
  assert.throws(() => validateAuthBackupDatabase(damaged), /^Error: Auth database failed quick_check: /);
});

test('a restored database must be whole, while other row counts are only noted', () => {
  const sql = 'CREATE TABLE evidence (id); CREATE TABLE tasks (id); INSERT INTO tasks VALUES (1), (2)';
  // Tables that the file lacks bring no note, though 4 cases and 9 clips are expected. Evidence
  // matches with 0 rows, so tasks is the one table noted.
  const expectedCounts = {
    cases: 4,
    evidence: 0,
    tasks: 3,
    findings: 0,
    comments: 0,
    mapArtifacts: 0,
    mapPlanRevisions: 0,
    reconMapClips: 9,
  };
  const check = (destDb: string) =>
    verifyLiveRestoredDatabase({ destDb, expectedCounts, sourcePassphrase: null });
  assert.deepEqual(check(writeDatabase(sql)), { countWarnings: ['tasks: expected 3, got 2'] });
  assert.throws(() => check(damage(writeDatabase(sql))), /^Error: Restored database failed quick_check: /);
  // The scan reads `id`, which this table doesn't have; the error must name the table as well as
  // the engine's message.
  assert.throws(
    () => check(writeDatabase('CREATE TABLE cases (name)')),
    /^Error: Restored database scan failed on table "cases": no such column: id$/,
  );
});
