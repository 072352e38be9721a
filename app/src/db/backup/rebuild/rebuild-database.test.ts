/*
 * Feeds small hand-written databases, and one full one, through
 * `validateAndNormalizeBackupDatabase` and looks at the error or at the file that comes out.
 * `writeBackup` supplies the required tables around the SQL of a case, and `rebuild` fills in the
 * options that a case doesn't set. The first tests cover refusals, the later ones what older data
 * turns into. The last test fills the whole current schema and expects rows, counters and schema
 * text to come back unchanged.
 */
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, mkdtempSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { openQelDb } from '../../qel-db.ts';
import { TABLES } from '../../schema/tables.ts';
import { openSqliteDatabase } from '../../sqlite-driver.ts';
import { type BackupDatabaseFiles, validateAndNormalizeBackupDatabase } from './rebuild-database.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'rebuild-'));

/**
 * Defaults to a plain database without journal files. Each call gets its own work folder, so one
 * source can be rebuilt several times without the results meeting; `files` is spread last and
 * overrides the defaults.
 */
const rebuild = (extractedDb: string, files: Partial<BackupDatabaseFiles> = {}) =>
  validateAndNormalizeBackupDatabase({
    extractedDb,
    extractedWal: null,
    extractedShm: null,
    tempDir: newFolder(),
    sourcePassphrase: null,
    ...files,
  });

/** The least that a backup must hold, in the shape of an early version. */
const REQUIRED = {
  settings: 'CREATE TABLE settings (key TEXT, value TEXT)',
  cases: 'CREATE TABLE cases (id INTEGER PRIMARY KEY AUTOINCREMENT, case_no TEXT)',
  evidence: 'CREATE TABLE evidence (id INTEGER PRIMARY KEY AUTOINCREMENT, case_id INTEGER)',
};

/** Writes a database with the required tables, except those that the SQL creates itself. */
function writeBackup(sql: string): string {
  const path = join(newFolder(), 'qel.sqlite');
  const db = openSqliteDatabase(path);
  db.pragma('foreign_keys = OFF');
  // The space after the name is part of the match, so a longer table name that merely begins alike
  // doesn't count. `CREATE VIRTUAL TABLE cases USING` and `CREATE VIEW settings AS` do count,
  // which lets a case put something else in a required table's place.
  const own = Object.entries(REQUIRED).filter(([table]) => !new RegExp(`(TABLE|VIEW) ${table} `).test(sql));
  // The required tables come first, so the SQL of a case can insert into them at once.
  db.exec([...own.map(([, create]) => create), sql].join(';\n'));
  db.close();
  return path;
}

/**
 * Ends with a semicolon, so more SQL can follow directly. The text from `numbered` has none at its
 * end, and a case that goes on after it must add one.
 */
const CASE = "INSERT INTO cases (case_no) VALUES ('CASE-1');";
const numbered = (...numbers: string[]) =>
  numbers.map((number) => `INSERT INTO cases (case_no) VALUES ('${number}')`).join(';');

// Case numbers are compared as Windows folder names: `case-1` collides with `CASE-1`, while the
// device name `CON`, a trailing dot and a blob are invalid by themselves. The evidence row points
// to case 7, which doesn't exist, and the locked map names an artifact that isn't there. The last
// counter is the largest 64-bit integer, after which SQLite can give no further id.
test('a backup that breaks a rule is refused', () => {
  for (const [sql, expected] of [
    ['CREATE VIEW settings AS SELECT 1 AS key', /missing required table: settings$/],
    ['CREATE VIRTUAL TABLE cases USING fts5 (case_no)', /missing required table: cases$/],
    [numbered('CASE-1', 'CASE-2', 'case-1 '.trim()), 'QEL_CASE_STORAGE_IDENTITY_COLLISION'],
    [numbered('CON'), 'QEL_CASE_STORAGE_IDENTITY_INVALID'],
    [numbered('CASE-1.'), 'QEL_CASE_STORAGE_IDENTITY_INVALID'],
    ["INSERT INTO cases (case_no) VALUES (x'41')", 'QEL_CASE_STORAGE_IDENTITY_INVALID'],
    ['INSERT INTO evidence (case_id) VALUES (7)', /^Backup rebuild failed foreign key check at evidence$/],
    ['CREATE TABLE tags (name TEXT); INSERT INTO tags VALUES (NULL)', 'SQLITE_CONSTRAINT_NOTNULL'],
    [
      `${CASE} CREATE TABLE case_map_state (case_id INTEGER, is_locked INTEGER, current_artifact_id TEXT);
       INSERT INTO case_map_state VALUES (1, 1, 'gone')`,
      /^QEL integrity rule: locked map state requires a same-case retained artifact$/,
    ],
    [
      `${CASE} UPDATE sqlite_sequence SET seq = 9223372036854775807`,
      /leaves no number for new rows of cases/,
    ],
  ] as const) {
    // A string stands for the error's code, a pattern for its message.
    const check = (error: Error & { code?: string }) =>
      typeof expected === 'string' ? error.code === expected : expected.test(error.message);
    assert.throws(() => rebuild(writeBackup(sql)), check, sql);
  }
});

// Data counts as lost when an unknown column holds something other than its default, or an unknown
// table has a row, even one of nothing but NULL. A column left at `'[]'` or NULL and an empty
// table lose nothing. The quotes within the names show that names read from a backup are escaped
// before they go into SQL.
test('a newer backup is refused if this version would lose some of its data', () => {
  const addColumn = (type: string, insert = CASE) =>
    `CREATE TABLE cases (id INTEGER PRIMARY KEY AUTOINCREMENT, case_no TEXT, "a ""b" ${type}); ${insert}`;
  const setColumn = `INSERT INTO cases (case_no, "a ""b") VALUES ('CASE-1', 'x')`;
  for (const [sql, losesData] of [
    [addColumn("TEXT NOT NULL DEFAULT '[]'"), false],
    [addColumn('TEXT'), false],
    [addColumn('TEXT', setColumn), true],
    [addColumn('TEXT DEFAULT 0', setColumn), true],
    ['CREATE TABLE "new ""one" (id)', false],
    ['CREATE TABLE "new ""one" (id); INSERT INTO "new ""one" VALUES (NULL)', true],
  ] as const) {
    // The same file is rebuilt with and without `newerVersion`, so a refusal can come only from
    // that option and not from the SQL itself.
    const path = writeBackup(sql);
    rebuild(path); // Retired tables and columns of an older backup are left out.
    const isRefused = () => rebuild(path, { newerVersion: '9.1.0' });
    if (losesData) assert.throws(isRefused, /^Error: This backup needs QEL 9\.1\.0 or later/, sql);
    else isRefused();
  }
});

// The steps build on each other: the first two need the file whole, then it is cut, then replaced.
test('a file that cannot be read is refused', () => {
  // The large blob makes the file far longer than the 20,000 bytes it is cut to below. The header
  // survives the cut while pages are gone, hence CORRUPT; the text written afterwards has no
  // SQLite header, hence NOTADB.
  const path = writeBackup(`${CASE} CREATE TABLE tasks (title); INSERT INTO tasks VALUES (zeroblob(100000))`);
  assert.throws(() => rebuild(path, { extractedShm: path }), /qel.sqlite-shm without its required WAL file/);
  assert.throws(() => rebuild(path, { sourcePassphrase: 'wrong' }), { code: 'SQLITE_NOTADB' });
  truncateSync(path, 20_000);
  assert.throws(() => rebuild(path), { code: 'SQLITE_CORRUPT' });
  writeFileSync(path, 'garbage'.repeat(1000));
  assert.throws(() => rebuild(path), { code: 'SQLITE_NOTADB' });
});

// A case gives the old SQL, a query on the rebuilt file and the first value it must return. An
// integer case number becomes text, a NULL turns into the column's default, and names in
// `people_json` become rows of `case_people`. A locked map without an artifact id is unlocked and
// logged, whereas one that names an unknown artifact is refused above. In the last case `1CASE-10`
// reads as one case, no title so its number `CASE-1`, and 0 tasks.
test('what an older or a foreign database holds arrives in the current schema', () => {
  for (const [sql, query, expected] of [
    ['', 'SELECT count(*) FROM cases', 0],
    [
      "INSERT INTO settings VALUES ('statuses', '[\"Mine\"]')",
      "SELECT value FROM settings WHERE key = 'statuses'",
      '["Mine"]',
    ],
    ['', "SELECT count(*) FROM settings WHERE key = 'storage'", 1],
    [
      `CREATE TABLE cases (id INTEGER PRIMARY KEY, case_no INTEGER, archived INTEGER, people_json TEXT);
       INSERT INTO cases VALUES (3, 2024001, NULL, '["Ann"]')`,
      "SELECT case_no || ' ' || archived || ' ' || first_name FROM cases JOIN case_people ON case_id = cases.id",
      '2024001 0 Ann',
    ],
    [
      `${CASE} CREATE TABLE recon_sessions (id INTEGER, case_id INTEGER); INSERT INTO recon_sessions VALUES (1, 1);
       CREATE TABLE recon_sources (session_id INTEGER, date_order TEXT); INSERT INTO recon_sources VALUES (1, NULL)`,
      'SELECT date_order FROM recon_sources',
      'auto',
    ],
    [
      `${CASE} CREATE TABLE case_map_state (case_id INTEGER, is_locked INTEGER); INSERT INTO case_map_state VALUES (1, 1)`,
      "SELECT is_locked || message FROM case_map_state JOIN logs USING (case_id) WHERE category = 'Maps'",
      '0Legacy Incident Map lock cleared because it did not contain a retained snapshot artifact.',
    ],
    // The live application works on without its unique index, so a restore may not refuse these rows.
    [
      `${CASE} CREATE TABLE packages (case_id INTEGER, version INTEGER); INSERT INTO packages VALUES (1, 1), (1, 1)`,
      'SELECT count(*) FROM packages',
      2,
    ],
    [`${numbered('A', 'B')}; DELETE FROM cases`, "SELECT seq FROM sqlite_sequence WHERE name = 'cases'", 2],
    // Schema text that would run if anything but plain columns were read.
    [
      `CREATE TABLE cases (id INTEGER PRIMARY KEY, case_no TEXT, title TEXT AS ('harm'));
       ${CASE} CREATE TRIGGER harm AFTER INSERT ON cases BEGIN DELETE FROM settings; END;
       CREATE VIEW tasks AS SELECT 1 AS id, 1 AS case_id, 'harm' AS title`,
      'SELECT count(*) || coalesce(title, case_no) || (SELECT count(*) FROM tasks) FROM cases',
      '1CASE-10',
    ],
  ] as const) {
    const db = openSqliteDatabase(rebuild(writeBackup(sql)).normalizedDb, { readonly: true });
    assert.equal(db.prepare(query).pluck().get(), expected, sql);
    // Asked after each case, not just the last: the rebuilt schema has no views, and nothing named
    // `harm` has come over from the source.
    assert.deepEqual(
      db.prepare("SELECT name FROM sqlite_master WHERE type = 'view' OR name = 'harm'").all(),
      [],
    );
    db.close();
  }
});

/**
 * Has the length of a SHA-256 in hex, 64 digits.
 */
const HASH = 'a'.repeat(64);
/** Values that the checks of the schema ask for. */
const CHECKED: Readonly<Record<string, unknown>> = {
  icon_size: 'small',
  png_sha256: HASH,
  png_size_bytes: 9,
  source_sha256: HASH,
  source_mime: 'image/png',
  edge_lat: 0.25,
  min_zoom: 3,
  max_zoom: 3,
  view_mode: 'interior',
};

/** Adds a row with a value in every column to each table. Rows point to each other where the schema does. */
function fillEveryTable(db: Database): void {
  db.pragma('foreign_keys = OFF'); // Some rows come before those they point to.
  for (const table of Object.keys(TABLES)) {
    // The columns of this table that refer to another one; `from` is the column on the referring
    // side.
    const owners = new Set(
      (db.pragma(`foreign_key_list(${table})`) as { from: string }[]).map(({ from }) => from),
    );
    const columns = (db.pragma(`table_info(${table})`) as { name: string; type: string }[]).map(
      ({ name, type }) => {
        // Ids and references of the same type get the same value, 1 or `key`, so the single row of
        // a table is the one that others point to.
        const isKey = name === 'id' || owners.has(name);
        // The umlaut and the quote show whether text survives the copy byte for byte. `case_id` is
        // left out of `key` because cases have the integer id 1, which a text column has to hold
        // as `'1'`.
        const text = isKey && name !== 'case_id' ? 'key' : `${name} ü'`;
        const usual = { INTEGER: 1, REAL: 0.5, TEXT: name === 'case_id' ? '1' : text }[type];
        const isStatement = table === 'case_statements' && ['status', 'source_kind'].includes(name);
        // A value from `CHECKED` wins by column name in whatever table it occurs. `status` and
        // `source_kind` are set for `case_statements` alone, so other tables get the usual text
        // there.
        return {
          name,
          value: CHECKED[name] ?? (isStatement ? { status: 'draft', source_kind: 'authored' }[name] : usual),
        };
      },
    );
    db.prepare(
      `INSERT INTO ${table} (${columns.map(({ name }) => name)}) VALUES (${columns.map(() => '?')})`,
    ).run(columns.map(({ value }) => value));
  }
}

test('a whole database comes through with the same rows, counters and rules', () => {
  // The quote in the key would break a statement that put the key into SQL unescaped.
  const [dbPath, key] = [join(newFolder(), 'qel.sqlite'), "it's secret"];
  const live = openQelDb({ dbPath, openDatabase: (path) => openSqliteDatabase(path, { key }) });
  live.bootstrap();
  fillEveryTable(live.db);
  // Task 9 is deleted again, so its id remains only in `sqlite_sequence`. A rebuild that took its
  // counters from the rows left would end lower and fail the comparison below.
  live.db.exec(`
    INSERT INTO logs (id, ts, level, category) VALUES (5, '', '', '');
    INSERT INTO tasks (id, case_id) VALUES (9, 1); DELETE FROM tasks WHERE id = 9`);

  // The last changes are only in the journal.
  const copy = join(newFolder(), 'qel.sqlite');
  // The live database must still be open here: closing the last connection would move the journal
  // into the main file and delete it. The copy of both files stands for a backup with changes not
  // yet merged.
  for (const ending of ['', '-wal']) copyFileSync(dbPath + ending, copy + ending);
  const files = { extractedWal: `${copy}-wal`, sourcePassphrase: key };
  const { normalizedDb, sourceCounts } = rebuild(copy, files);
  assert.deepEqual([sourceCounts.cases, sourceCounts.reconMapClips], [1, 1]);
  // The result must be complete in one file, with nothing left in a journal beside it.
  assert.equal(existsSync(`${normalizedDb}-wal`), false);
  // These 15 bytes open a plain SQLite file. Without `rebuiltKey` the result is plain although the
  // source was encrypted; with it, the header can't be read.
  assert.match(readFileSync(normalizedDb).toString('latin1', 0, 15), /^SQLite format 3/);
  const encrypted = rebuild(copy, { ...files, rebuiltKey: key }).normalizedDb;
  assert.doesNotMatch(readFileSync(encrypted).toString('latin1', 0, 15), /^SQLite/);

  const rebuilt = openSqliteDatabase(normalizedDb, { readonly: true });
  // `sqlite_sequence` is SQLite's own table and not in `TABLES`, so it is added by hand to compare
  // the counters, too.
  for (const table of [...Object.keys(TABLES), 'sqlite_sequence']) {
    // Sorting by the first two columns gives both sides the same order, whatever order the rows
    // were written in.
    const read = (db: Database) => db.prepare(`SELECT * FROM ${table} ORDER BY 1, 2`).all();
    assert.deepEqual(read(rebuilt), read(live.db), table);
  }
  // Compares the SQL text of tables, indexes and triggers, so a rule that was dropped or worded
  // differently in the rebuild shows here.
  const rules = (db: Database) =>
    db.prepare('SELECT type, name, sql FROM sqlite_master ORDER BY type, name').all();
  assert.deepEqual(rules(rebuilt), rules(live.db));
  rebuilt.close();
  live.db.close();
});
