/*
 * Runs the package records against a test database with an open case 1 and an archived case 2, and
 * checks numbering, audit messages and what a deletion touches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createPackageRecords } from './package-records.ts';

test('a package version is never given twice in a case', () => {
  const { db, unit, audit } = openTestDatabase({}, { archived: 1, status: 'Archived' });
  const { createPackage, deletePackage, listPackages } = createPackageRecords(unit);
  db.exec("INSERT INTO packages (case_id, name, version) VALUES (1, 'Older', 4)");
  // The stored version 4 makes this one 5. It's deleted at once, yet the next package gets 6,
  // because the number 5 stays used.
  deletePackage(1, createPackage(1, { filePath: '/a.zip', name: ' A ' }));
  createPackage(1, { filePath: '/b.zip' });
  // Case 2 is archived, but creating still works there, and its numbers start at 1.
  createPackage(2, { filePath: '/c.zip', name: 'C' });
  assert.deepEqual(
    listPackages(1).map((record) => record.version),
    [6, 4],
  );
  assert.deepEqual(audit(), [
    'Package created: A (v5)',
    'Package deleted: id=2',
    'Package created: Package (v6)',
    'Package created: C (v1)',
  ]);
});

test('deleting a package clears the packaging time of its own items, in its own open case', () => {
  const { db, unit } = openTestDatabase({}, { archived: 1, status: 'Archived' });
  const { createPackage, deletePackage } = createPackageRecords(unit);
  // Items 1 and 2 belong to case 1 and item 3 to case 2, so the package below lists one item of
  // another case.
  db.exec("INSERT INTO evidence (case_id, packaged_at) VALUES (1, 'then'), (1, 'then'), (2, 'then')");
  const id = createPackage(1, { filePath: '/a.zip', evidenceIds: [1, 3] });
  assert.deepEqual(deletePackage(2, id), { ok: false, error: 'Package not found.' });
  // The inner create succeeds; it's the deletion that throws, since it goes through changeCase.
  assert.throws(
    () => deletePackage(2, createPackage(2, { filePath: '/b.zip' })),
    /Archived cases are read-only/,
  );
  assert.deepEqual(deletePackage(1, id), { ok: true });
  // Item 2 isn't in the package and item 3 isn't in the case, so only item 1 loses its time.
  assert.deepEqual(db.prepare('SELECT packaged_at FROM evidence').pluck().all(), [null, 'then', 'then']);
});
