/*
 * Runs the installer on an in-memory table that first holds repeated versions and then doesn't,
 * and checks the report and the constraint.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { installPackageVersionIntegrity } from './package-version-integrity.ts';

test('a version exists once in its case, as soon as old duplicates are gone', () => {
  const db = new Database(':memory:');
  db.exec(`
    CREATE TABLE packages (id INTEGER PRIMARY KEY, case_id INTEGER, version INTEGER);
    INSERT INTO packages (case_id, version) VALUES (2, 1), (2, 1), (1, 3), (1, 3), (1, 3), (1, 1), (1, NULL), (1, NULL);`);
  assert.deepEqual(installPackageVersionIntegrity(db), {
    ok: false,
    indexInstalled: false,
    duplicateGroups: [
      { caseId: 1, version: 3, count: 3 },
      { caseId: 2, version: 1, count: 2 },
    ],
  });

  // Ids follow the insert order, so this leaves id 1 for version 1 of case 2 and id 3 for version
  // 3 of case 1.
  db.exec('DELETE FROM packages WHERE id IN (2, 4, 5)');
  // The first pass creates the index; the second finds it and must report the same.
  for (const _open of ['first', 'second']) {
    const status = { ok: true, indexInstalled: true, duplicateGroups: [] };
    assert.deepEqual(installPackageVersionIntegrity(db), status);
  }
  assert.throws(() => db.exec('INSERT INTO packages (case_id, version) VALUES (1, 3)'), /UNIQUE constraint/);
  // Version 3 is free in case 2, and SQLite lets nulls repeat in a unique index.
  db.exec('INSERT INTO packages (case_id, version) VALUES (2, 3), (1, NULL)');
});
