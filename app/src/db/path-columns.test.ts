/*
 * Compares the list of path columns with the schema of a test database, so a new column that isn't
 * listed fails here. Columns are found by name: one that ends in "path" counts, and one with
 * "relative" in its name must be marked relative.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PATH_COLUMNS } from './path-columns.ts';
import { openTestDatabase } from './test-database.ts';

test('every path column of the schema is listed, with its relative ones marked', () => {
  const inSchema = openTestDatabase()
    .db.prepare(`
      SELECT tables.name || '.' || columns.name || iif(columns.name LIKE '%relative%', ' (relative)', '')
      FROM sqlite_schema tables, pragma_table_info(tables.name) columns
      WHERE tables.type = 'table' AND columns.name LIKE '%path'`)
    .pluck()
    .all();
  const listed = PATH_COLUMNS.flatMap(({ table, columns, isRelative }) =>
    columns.map((column) => `${table}.${column}${isRelative ? ' (relative)' : ''}`),
  );
  assert.deepEqual(listed.sort(), inSchema.sort());
});
