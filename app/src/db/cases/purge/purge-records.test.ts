/*
 * Runs the purge of a case's records against a test database and checks which rows are left. The
 * first two tests read table and column names from the schema, so a new table is covered without a
 * change here. Each of them also adds a table that has to turn up in the result, or the check
 * would prove nothing. Only the first and last tests delete anything; the second inspects foreign
 * keys alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../../test-database.ts';
import { createPurgeRecords } from './purge-records.ts';

test('every table with a `case_id` loses the rows of a purged case, and only those', () => {
  const { db, unit } = openTestDatabase({}, {});
  db.exec('CREATE TABLE forgotten (case_id INTEGER)'); // Shows that the test notices such a table.
  // AND binds tighter than OR here: the query takes `case_id`, primary keys, and columns that are
  // NOT NULL without a default. An insert that fills these leaves no required column empty.
  const requiredColumns = db
    .prepare<[], { table: string; column: string }>(`
      SELECT tables.name AS "table", columns.name AS "column"
      FROM pragma_table_list AS tables, pragma_table_info(tables.name) AS columns
      WHERE columns.name = 'case_id' OR columns.pk OR columns."notnull" AND columns.dflt_value IS NULL`)
    .all();
  const ofCases = [...Map.groupBy(requiredColumns, ({ table }) => table)]
    .map(([table, columns]) => ({ table, columns: columns.map(({ column }) => column) }))
    .filter(({ columns }) => columns.includes('case_id'));

  // Every required column holds the id of its case, so that the rows of one case refer to each other.
  db.exec('PRAGMA foreign_keys = OFF; PRAGMA ignore_check_constraints = ON');
  for (const { table, columns } of ofCases) {
    // Arrays in a template are joined by commas, so the columns `id` and `case_id` give
    // `(id,case_id) VALUES (:caseId,:caseId)`.
    const insert = db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => ':caseId')})`);
    // Text suits both kinds of column: SQLite turns '1' into 1 where the column is an INTEGER and
    // keeps it where it is TEXT.
    for (const caseId of ['1', '2']) insert.run({ caseId });
  }
  // Enforcement has to be back before the purge, which relies on cascades for some tables.
  db.exec('PRAGMA foreign_keys = ON; PRAGMA ignore_check_constraints = OFF');

  unit.runPurgeTransaction(() => {
    createPurgeRecords(unit).deleteCaseRecords(1);
    unit.addLog({ message: 'Case purged' });
  });
  const tablesWith = (caseId: string) =>
    ofCases.filter(({ table }) => db.prepare(`SELECT 1 FROM ${table} WHERE case_id = ?`).get(caseId));
  assert.deepEqual(
    tablesWith('1').map(({ table }) => table),
    ['forgotten'],
  );
  // Fails if a deletion lacks its case condition and takes rows of case 2 along.
  assert.deepEqual(tablesWith('2'), ofCases);
});

test('what belongs to a file, a map or a reconstruction goes with it', () => {
  const { db } = openTestDatabase();
  // Shows that the test notices such a table.
  db.exec('CREATE TABLE forgotten (session_id INTEGER REFERENCES recon_sessions (id) ON DELETE SET NULL)');
  // Lists tables where such a column has no cascading foreign key. SET NULL is not enough, since
  // the row would outlive its session.
  const staying = db.prepare(`
    SELECT tables.name FROM pragma_table_list AS tables, pragma_table_info(tables.name) AS columns
    WHERE columns.name IN ('evidence_id', 'workspace_id', 'session_id') AND NOT EXISTS (
      SELECT 1 FROM pragma_foreign_key_list(tables.name) AS keys
      WHERE keys."from" = columns.name AND keys.on_delete = 'CASCADE')`);
  assert.deepEqual(staying.pluck().all(), ['forgotten']);
});

test('a tag goes with the last case that has it', () => {
  const { db, unit } = openTestDatabase({}, {});
  db.exec(`
    INSERT INTO tags (id, name, normalized_name) VALUES (1, 'Own', 'own'), (2, 'Shared', 'shared'), (3, 'Free', 'free');
    INSERT INTO case_tags (case_id, tag_id) VALUES (1, 1), (1, 2), (2, 2)`);
  unit.runPurgeTransaction(() => {
    createPurgeRecords(unit).deleteCaseRecords(1);
    unit.addLog({ message: 'Case purged' });
  });
  // 'Own' had one row, of case 1. 'Shared' keeps its row of case 2, and 'Free' has no row in
  // `case_tags`, so the deletion never selects it.
  assert.deepEqual(db.prepare('SELECT name FROM tags').pluck().all(), ['Shared', 'Free']);
});
