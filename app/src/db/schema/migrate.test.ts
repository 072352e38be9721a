/*
 * Checks that migration brings an old case database up to date without losing data, and leaves a
 * current one untouched. Most tests work on files in temporary folders: an early database is built
 * once, copied, upgraded and compared with the original. To test kills and simultaneous opens, the
 * module starts itself as a child process, which takes the branch for `OPEN_FILE` and exits before
 * it registers any test. Parent and child follow a small protocol: the child reports that it is
 * ready, then waits for its input to end before it opens the file.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdtempSync, readFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { before, describe, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import Database from 'better-sqlite3-multiple-ciphers';
import { die, hasDied } from '../../../../tests/kill-at-change.ts';
import {
  createPurgeAuthorization,
  installForensicIntegrityTriggers,
} from '../forensic-integrity-triggers.ts';
import { prepareConnection } from '../sqlite-driver.ts';
import { migrateDatabase } from './migrate.ts';

/** A database from before map workspaces, custody, package numbers and most columns. */
const EARLIER = `
  CREATE TABLE cases (id INTEGER PRIMARY KEY AUTOINCREMENT, case_no TEXT, title TEXT, status TEXT, updated_at TEXT);
  INSERT INTO cases VALUES
    (1, 'C-1', 'Theft', 'Active', '2021-01-01T00:00:00.000Z'),
    (2, 'C-2', 'Fraud', 'CLOSED', '2021-02-02T00:00:00.000Z'),
    (3, 'C-3', 'Fire', 'Closed', NULL);
  CREATE TABLE settings (key TEXT, value TEXT);
  INSERT INTO settings VALUES ('statuses', '["Mine"]'), ('case_types', '["Fraud","Other","Misc"]'), ('locations', 'broken');

  CREATE TABLE evidence (id INTEGER PRIMARY KEY AUTOINCREMENT, case_id INTEGER, original_name TEXT, path TEXT, item_type TEXT);
  INSERT INTO evidence VALUES
    (1, 1, 'a.png', '/a.png', 'file'), (2, 1, 'Knife', NULL, 'file'), (3, 1, 'b.png', NULL, 'evidence_file');

  CREATE TABLE packages (id INTEGER PRIMARY KEY AUTOINCREMENT, case_id INTEGER, version INTEGER);
  INSERT INTO packages (case_id, version) VALUES (1, 1), (1, 5), (2, 2), (3, 4), (3, NULL), (99, 1);
  CREATE TABLE package_version_sequences (case_id INTEGER PRIMARY KEY, last_version INTEGER NOT NULL DEFAULT 0);
  INSERT INTO package_version_sequences VALUES (1, 3), (2, 7);

  CREATE TABLE tags (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT, normalized_name TEXT);
  INSERT INTO tags (name, normalized_name) VALUES ('Night', 'night'), ('NIGHT', 'night');

  CREATE TABLE case_map_items (id INTEGER PRIMARY KEY AUTOINCREMENT, case_id INTEGER, label TEXT);
  INSERT INTO case_map_items (case_id, label) VALUES (1, 'Door'), (2, 'Till');
  CREATE TABLE case_map_artifacts (id TEXT PRIMARY KEY, case_id INTEGER, lock_sequence INTEGER);
  INSERT INTO case_map_artifacts VALUES ('artifact', 1, 1);
  CREATE TRIGGER qel_map_artifacts_append_only_update BEFORE UPDATE ON case_map_artifacts
    BEGIN SELECT RAISE(ABORT, 'map artifacts are immutable'); END;
  CREATE TABLE case_map_state (case_id INTEGER PRIMARY KEY, is_locked INTEGER, locked_zoom INTEGER, current_artifact_id TEXT, updated_at TEXT);
  INSERT INTO case_map_state VALUES
    (1, 1, 17, 'artifact', '2021-01-01T00:00:00.000Z'), (2, 1, 12, NULL, '2021-02-02T00:00:00.000Z');`;

/** What every open does with the file, from the connection to the guards. */
function bringUpToDate(db: Database.Database): Database.Database {
  // The order matters: some migration steps fire integrity triggers that call
  // `qel_purge_authorized`, so the connection is prepared for purges first. The guards come last,
  // when the tables they protect are up to date.
  createPurgeAuthorization(db);
  prepareConnection(db);
  migrateDatabase(db);
  installForensicIntegrityTriggers(db);
  return db;
}

// Started as a child by the tests below: opens the file once its input ends, and may die at a given statement.
const { OPEN_FILE, DIE_AT } = process.env;
// Must stay above the tests, since a child that got past this block would run the whole suite and
// start children of its own.
if (OPEN_FILE) {
  writeSync(1, 'ready');
  // Blocks until the parent closes the pipe. This lets the parent line up several children and
  // release them together.
  readFileSync(0);
  let statements = 0;
  // Called by the driver for each statement it runs. Counting starts at 1, so a `DIE_AT` of 0
  // never matches and the child finishes its work.
  const dieOnTime = (): void => {
    statements += 1;
    if (statements === Number(DIE_AT)) die();
  };
  bringUpToDate(new Database(OPEN_FILE, { verbose: dieOnTime })).close();
  process.exit();
}

/** Starts a child and waits until it is ready. The returned function lets it open the file, and waits for its exit. */
async function prepareChild(
  file: string,
  dieAt = 0,
): Promise<() => Promise<[exitCode: number | null, signalCode: NodeJS.Signals | null]>> {
  // Runs this same module again. Input and output are pipes for the protocol, while errors go
  // straight to the parent's own error stream.
  const child = spawn(process.execPath, [fileURLToPath(import.meta.url)], {
    env: { ...process.env, OPEN_FILE: file, DIE_AT: `${dieAt}` },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // Listens before anything is awaited, as an exit that came earlier would otherwise be missed.
  const exit = once(child, 'exit') as Promise<[number | null, NodeJS.Signals | null]>;
  // A child that fails before it is ready ends the wait through its exit, instead of leaving the
  // test hanging.
  await Promise.race([once(child.stdout, 'data'), exit]);
  return () => {
    child.stdin.end();
    return exit;
  };
}

/** Every object and row of a database, with random ids and current times normalised. */
function contentsOf(db: Database.Database): Record<string, string[]> {
  // Includes the SQL of tables, indexes and triggers, so two databases only compare equal if their
  // schemas were also declared alike.
  const schema = db.prepare('SELECT type, name, sql FROM sqlite_master ORDER BY type, name').all();
  const tables = db.prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
  const rows = tables.map((table) => [table, db.prepare(`SELECT * FROM ${table}`).all()] as const);
  // Times in years 2000 to 2099 become "now", except those of 2021, which the fixture uses:
  // "2021-01-01T00:00:00.000Z" is still compared exactly, and so is the 1970 time given to old
  // settings. Rows are sorted as text, so the order in which they were written doesn't count.
  return Object.fromEntries(
    [['schema', schema] as const, ...rows].map(([name, found]) => [
      name,
      found
        .map((row) =>
          JSON.stringify(row)
            .replaceAll(/mapws-[0-9a-f-]{36}/g, 'mapws')
            .replaceAll(/"20(?!21)\d\d-[^"]*Z"/g, '"now"'),
        )
        .sort(),
    ]),
  );
}

describe('an earlier database', () => {
  const folder = mkdtempSync(join(tmpdir(), 'earlier-'));
  const earlier = join(folder, 'earlier.sqlite');
  const upgraded = join(folder, 'upgraded.sqlite');
  // The upgrade runs once, on a copy. `earlier` stays in its old state, as the baseline for
  // comparisons and the source of further copies.
  before(() => {
    new Database(earlier).exec(EARLIER).close();
    copyFileSync(earlier, upgraded);
    bringUpToDate(new Database(upgraded)).close();
  });

  test('keeps every row and value', () => {
    const old = new Database(earlier);
    const db = new Database(upgraded);
    // The transaction is never committed: closing the connection rolls it back, so the other tests
    // still find the upgraded values.
    db.exec(`BEGIN; -- Takes back for a moment what the upgrade is there to change.
      UPDATE evidence SET item_type = 'file' WHERE id = 2;
      UPDATE package_version_sequences SET last_version = 3 WHERE case_id = 1;`);
    // These tables are expected to differ and are left out of the comparison.
    const changed = new Set(['settings', 'case_map_state', 'sqlite_sequence']);
    const tables = old
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all();
    for (const table of tables.filter((name) => !changed.has(name))) {
      const rows = old.prepare(`SELECT * FROM ${table}`).all() as object[];
      // Only the old columns are compared, so added ones don't disturb. The names come from the
      // first row, which means that each compared table of the fixture needs at least one.
      const columns = Object.keys(rows[0] ?? {});
      // The limit ignores rows that the upgrade appended. `package_version_sequences` had two rows
      // and now has a third for case 3, so only its first two are compared.
      const kept = db.prepare(`SELECT ${columns} FROM ${table} LIMIT ${rows.length}`).all();
      assert.deepEqual(kept, rows, table);
    }
    old.close();
    db.close();
  });

  // Each query yields one column, whose values are compared in order. For the package numbers,
  // case 1 had counter 3 but a package 5 and gets 5, case 2 keeps its counter 7 over package 2,
  // and case 3 had no counter and gets 4. For the closing dates, `CLOSED` counts as closed
  // whatever its case, and case 3 stays undated because it has no last change to take the date
  // from.
  const promises: [what: string, sql: string, answer: unknown[]][] = [
    [
      'a closed case is dated by its last change',
      'SELECT closed_at FROM cases ORDER BY id',
      [null, '2021-02-02T00:00:00.000Z', null],
    ],
    [
      'an item without a file is a physical one',
      'SELECT item_type FROM evidence ORDER BY id',
      ['file', 'physical', 'evidence_file'],
    ],
    [
      'package numbers go on after the highest one given',
      'SELECT last_version FROM package_version_sequences ORDER BY case_id',
      [5, 7, 4],
    ],
    [
      'every case has a map workspace, and its items are there',
      `SELECT label || ' ' || name || ' ' || workspaces.created_by FROM case_map_items AS items
       JOIN case_map_workspaces AS workspaces ON workspaces.id = workspace_id AND workspaces.case_id = items.case_id`,
      ['Door Incident Map 1 System', 'Till Incident Map 1 System'],
    ],
    [
      'a locked map stays locked with its snapshot, one without is open',
      `SELECT case_id || ' ' || is_locked || ' ' || ifnull(locked_zoom, '-') || ' ' || ifnull(current_artifact_id, '-')
       FROM case_map_workspace_state ORDER BY case_id`,
      ['1 1 17 artifact', '2 0 12 -', '3 0 - -'],
    ],
    [
      'the opened map is told in the audit log',
      "SELECT case_id || ' ' || actor || ' ' || meta_json FROM logs",
      ['2 System {"reason":"legacy_lock_without_retained_snapshot"}'],
    ],
    [
      'settings keep their values and gain a time',
      "SELECT value || ' ' || updated_at FROM settings WHERE key IN ('statuses', 'locations') ORDER BY key",
      ['broken 1970-01-01T00:00:00.000Z', '["Mine"] 1970-01-01T00:00:00.000Z'],
    ],
    [
      'new case types come before "Other"',
      "SELECT json_extract(value, '$[0]', '$[9]', '$[10]', '$[11]') FROM settings WHERE key = 'case_types'",
      ['["Fraud","False Alarm","Other","Misc"]'],
    ],
    [
      'equal tags only cost their index',
      "SELECT count(*) FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL",
      [47],
    ],
  ];
  for (const [what, sql, answer] of promises) {
    test(what, () => {
      const db = new Database(upgraded);
      assert.deepEqual(db.prepare(sql).pluck().all(), answer);
      db.close();
    });
  }

  // The statement would touch the one retained snapshot, so the trigger has to be in force after
  // the upgrade.
  test('guards its map snapshots again', () => {
    const db = new Database(upgraded);
    assert.throws(() => db.exec('UPDATE case_map_artifacts SET case_id = 2'), /map artifacts are immutable/);
    db.close();
  });

  test('is the same after opens that were killed on the way', async () => {
    const whole = new Database(upgraded);
    const expected = contentsOf(whole);
    whole.close();
    const counted = join(folder, 'counted.sqlite');
    copyFileSync(earlier, counted);
    let statements = 0;
    // A full run only to count the statements, with the same steps as in the child, so that the
    // numbers mean the same moments there.
    bringUpToDate(new Database(counted, { verbose: () => ++statements })).close();

    // Takes the middle of twelve equal parts of the run. With 240 statements these are 10, 30 and
    // so on up to 230, so a child dies neither before the first statement nor after the last.
    const moments = Array.from({ length: 12 }, (_, index) => Math.floor((statements * (index + 0.5)) / 12));
    await Promise.all(
      moments.map(async (dieAt) => {
        const file = join(folder, `killed-${dieAt}.sqlite`);
        copyFileSync(earlier, file);
        const open = await prepareChild(file, dieAt);
        const [exitCode, signalCode] = await open();
        // Without this check, a child that finished normally would pass the test without having
        // been interrupted.
        assert.ok(hasDied({ exitCode, signalCode }));
        // Stages that were committed remain, the one that was cut off is rolled back by SQLite,
        // and this open does the rest.
        const db = bringUpToDate(new Database(file));
        assert.deepEqual(contentsOf(db), expected, `killed at statement ${dieAt} of ${statements}`);
        db.close();
      }),
    );
  });

  test('is the same when several sessions open it at one moment', async () => {
    const whole = new Database(upgraded);
    const file = join(folder, 'shared.sqlite');
    copyFileSync(earlier, file);
    const children = await Promise.all([1, 2, 3, 4].map(() => prepareChild(file)));
    // All children are released before any exit is awaited. Those that have to wait for the write
    // lock must then find the work done, because each step checks again inside the transaction.
    const exits = children.map((open) => open());
    assert.deepEqual(await Promise.all(exits), Array(4).fill([0, null]));
    const db = new Database(file);
    assert.deepEqual(contentsOf(db), contentsOf(whole));
    db.close();
    whole.close();
  });
});

test('an up-to-date database is only read', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'current-')), 'qel.sqlite');
  const db = bringUpToDate(new Database(file));
  db.exec("INSERT INTO cases (case_no, status) VALUES ('C-1', 'closed'), ('C-2', 'Active')");
  // Lets the backfills deal with the two new cases first, so that the run below has nothing left
  // to do.
  migrateDatabase(db);

  const writer = new Database(file);
  writer.exec('BEGIN IMMEDIATE'); // The second open doesn't even wait for another session's work.
  // Any attempt to write now fails at once, as `writer` holds the write lock. That the migration
  // returns is the proof that it only reads.
  db.pragma('busy_timeout = 0');
  migrateDatabase(db);
  assert.equal(installForensicIntegrityTriggers(db).installed, false);
  writer.close();
  db.close();
});

test('a default that an administrator has deleted stays deleted', () => {
  const db = bringUpToDate(new Database(':memory:'));
  // The first open has recorded all defaults as offered. A missing one therefore counts as
  // deleted, and even the stored text has to stay the same.
  const kept = { locations: '[{"code":"HO"}]', case_types: '["Fraud"]' };
  const store = db.prepare('UPDATE settings SET value = ? WHERE key = ?');
  const read = db.prepare<[string]>('SELECT value FROM settings WHERE key = ?').pluck();
  for (const [key, list] of Object.entries(kept)) store.run(list, key);
  migrateDatabase(db);
  for (const [key, list] of Object.entries(kept)) assert.equal(read.get(key), list);
  db.close();
});

test('an up-to-date database opens without reading all its evidence and events', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'current-')), 'qel.sqlite');
  bringUpToDate(new Database(file)).close();
  const statements: string[] = [];
  const db = new Database(file, { verbose: (sql) => statements.push(String(sql)) });
  bringUpToDate(db);
  // Explains the statements that the second open really ran. The filter makes its own list first,
  // so the EXPLAIN statements that `verbose` records meanwhile are not explained in turn.
  const plans = statements
    .filter((sql) => /^\s*SELECT/.test(sql) && /evidence|recon_events/.test(sql))
    .flatMap((sql) => db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all());
  db.close();
  const scans = plans
    .map(({ detail }) => detail)
    .filter((detail) => /^SCAN (evidence|recon_events)/.test(detail));
  // SCAN means a walk through a whole table or index. These two are acceptable because their
  // partial indexes hold no row in an up-to-date database. A new check that reads either table in
  // full fails here.
  assert.deepEqual(scans, [
    'SCAN evidence USING INDEX idx_evidence_without_file',
    'SCAN recon_events USING INDEX idx_recon_events_without_log_values',
  ]);
});

test('a setting without a time is dated by the open, the others keep theirs', () => {
  // Rounded down to the second, so that a stored time without milliseconds would also pass.
  const startOfSecond = Math.floor(Date.now() / 1000) * 1000;
  const db = new Database(':memory:');
  db.exec(`
    CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT, updated_at TEXT);
    INSERT INTO settings VALUES ('a', '1', NULL), ('b', '2', '2021-01-01T00:00:00.000Z');`);
  // The column exists but is declared differently, so the table is rebuilt and only the empty time
  // is filled in. Tables without the column get the 1970 time instead.
  bringUpToDate(db);
  const times = db
    .prepare("SELECT updated_at FROM settings WHERE key IN ('a', 'b')")
    .pluck()
    .all() as string[];
  const dated = Date.parse(times[0] ?? '');
  assert.ok(startOfSecond <= dated && dated <= Date.now(), times[0]);
  assert.equal(times[1], '2021-01-01T00:00:00.000Z');
});
