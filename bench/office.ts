/*
 * Builds the workspace of a long-running office for benchmarks, as rows made by SQL from a running
 * number n. The sizes are scaled by the command line's `--size`, and column values are SQL
 * expressions that spread times and case ids over n. Old cases go in first, then one large case
 * with files on disk, and last the audit log, whose rows refer to the cases and items before it.
 * The large case stays the same size whatever the scale. The database is closed and flushed before
 * the id is returned.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { PRIMARY_INTAKE_MESSAGE } from '../app/src/db/custody/baseline-records.ts';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { buildManagedCaseDirectory } from '../app/src/utils/storage/managed-storage.ts';
import { numberedItems, storeItems } from '../tests/evidence/stored-items.ts';

/** What an office has after five years. The argument `--size=0.1` makes a tenth of it. */
const FULL_SIZE = { cases: 10_000, files: 500_000, people: 50_000, logs: 4_000_000 };

/** One case is as large at any size of the office. Its files are really there. */
export const LARGE_CASE = {
  title: 'Seized computers',
  files: 20_000,
  people: 2000,
  entries: 3000,
  logs: 100_000,
};

/**
 * Read as soon as the module is imported, so a program that imports it accepts no other argument:
 * parseArgs throws on options it was not told of.
 */
export const officeSize = Number(parseArgs({ options: { size: { type: 'string' } } }).values.size ?? 1);

/** Fills a new workspace, through a connection with all triggers and indexes. Returns the large case's id. */
export function fillOffice(workspace: string): number {
  const { db } = openQelDb({ dbPath: join(workspace, 'qel-data', 'qel.sqlite') });
  // Taken by position, so the names must keep the order of FULL_SIZE. A size of 0.1 gives 1,000
  // cases, 50,000 files, 5,000 people and 400,000 logs.
  const [cases = 0, files = 0, people = 0, logs = 0] = Object.values(FULL_SIZE).map((count) =>
    Math.round(count * officeSize),
  );
  db.pragma('synchronous = OFF');
  db.pragma('cache_size = -2000000'); // In KiB. Indexes are filled in no order.
  const root = join(workspace, 'qel-data', 'evidence');
  // Lets the INSERT statements build paths with the application's own function. The prefix must
  // match the case_no given below, where case 12 is OLD-12.
  db.function('folder', { deterministic: true }, (id) => buildManagedCaseDirectory(root, `OLD-${id}`));
  db.function('digest', { deterministic: true }, (id) => Number(id).toString(16).padStart(64, '0'));
  /** The time of a row, if `count` of them have come in evenly over the years. */
  const timeOf = (count: number) =>
    `strftime('%Y-%m-%dT%H:%M:%fZ', ${Date.now() / 1000} - ${5 * 365 * 86_400} * (1.0 - n * 1.0 / ${count}), 'unixepoch')`;
  /** A case that was open when the row came in. */
  const caseOf = (count: number) => `max(1, n * ${cases} / ${count} - n * 7919 % ${Math.ceil(cases / 30)})`;
  // Values are SQL text, not data, so a literal string carries its own single quotes. Arrays in a
  // template are joined with commas, which gives the lists of columns and expressions in the same
  // order. The recursion yields 1 before it tests the limit, so count must be at least 1.
  const add = (table: string, count: number, columns: object) =>
    db
      .prepare(`
        WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})
        INSERT INTO ${table} (${Object.keys(columns)}) SELECT ${Object.values(columns)} FROM numbers`)
      .run();

  db.transaction(() => {
    add('cases', cases, {
      case_no: "'OLD-' || n",
      title: "'Stolen bicycle ' || n",
      description: "'Two men were seen near the east gate.'",
      type: "'Theft'",
      priority: "'MED'",
      status: `CASE WHEN n < ${cases * 0.9} THEN 'Closed' ELSE 'Active' END`,
      archived: `n < ${cases / 2}`,
      investigator: "'Ana'",
      opened_at: timeOf(cases),
      closed_at: `CASE WHEN n < ${cases * 0.9} THEN ${timeOf(cases)} END`,
      updated_at: timeOf(cases),
    });
    // Thirty zero bytes are thirty pairs of '00' in hex, so the sentence is repeated thirty times.
    add('case_notes', cases, {
      case_id: 'n',
      intake: "'<p>' || replace(hex(zeroblob(30)), '00', 'The lock shows no marks. ') || '</p>'",
    });
    // Leaves room for the large case's files, while the formulas still get the full count. At full
    // size, row 250,000 goes to case 5,000 - 70 = 4,930, and as a multiple of 50 it is physical
    // and has no path. The path repeats the expression of case_id, so the folder is that of the
    // row's own case.
    add('evidence', files - LARGE_CASE.files, {
      case_id: caseOf(files),
      item_type: "CASE n % 50 WHEN 0 THEN 'physical' ELSE 'file' END",
      original_name: "'camera-' || n || '.mp4'",
      stored_name: "'HO_camera-' || n || '.mp4'",
      path: `CASE n % 50 WHEN 0 THEN NULL ELSE folder(${caseOf(files)}) || '/HO_camera-' || n || '.mp4' END`,
      doc_type: "'EVD'",
      flags_json: "'[]'",
      mime_type: "'video/mp4'",
      size_bytes: 'n',
      sha256_hash: 'digest(n)',
      imported_by: "'ana'",
      created_at: timeOf(files),
      updated_at: timeOf(files),
    });
    db.exec(`
      INSERT INTO evidence_custody_events (evidence_id, event_type, actor, resulting_state, created_at)
        SELECT id, 'received', 'Ana', 'in_custody', created_at FROM evidence WHERE item_type = 'physical'`);
    add('packages', cases, {
      case_id: caseOf(cases),
      name: "'Package'",
      version: 'n',
      created_at: timeOf(cases),
    });
    const common = (count: number) => ({ case_id: caseOf(count), created_at: timeOf(count) });
    add('case_people', people, {
      ...common(people),
      first_name: "'Ana'",
      last_name: "'Witness ' || n",
      role: "'Witness'",
      phone: "'+45 55 ' || n",
    });
    const entries = cases * 10;
    add('tasks', entries, {
      ...common(entries),
      title: "'Ask neighbour ' || n",
      status: "'Open'",
      completed_at: `CASE WHEN n < ${entries * 0.9} THEN ${timeOf(entries)} END`,
    });
    add('findings', entries, {
      ...common(entries),
      title: "'Door ' || n || ' was open'",
      description: "'The lock shows no marks.'",
      severity: "'High'",
      status: `CASE WHEN n < ${entries * 0.9} THEN 'Closed' ELSE 'Open' END`,
    });
    add('comments', entries, {
      ...common(entries),
      author: "'ana'",
      body: "'Nobody was seen at door ' || n",
    });
  })();

  // The old cases took the ids 1 to `cases` in a new table, so this is the next free one.
  const caseId = cases + 1;
  const inLargeCase = { case_id: caseId, created_at: timeOf(logs) };
  db.transaction(() => {
    const { title, people, entries } = LARGE_CASE;
    db.prepare(
      "INSERT INTO cases (id, case_no, title, status, updated_at) VALUES (?, 'LARGE-1', ?, 'Active', ?)",
    ).run(caseId, title, new Date().toISOString());
    add('case_people', people, {
      ...inLargeCase,
      first_name: "'Ana'",
      last_name: "'Owner ' || n",
      role: "'Owner'",
    });
    add('tasks', entries, {
      ...inLargeCase,
      title: "'Ask owner ' || n",
      status: "'Open'",
      priority: "'High'",
    });
    add('findings', entries, {
      ...inLargeCase,
      title: "'Disk ' || n || ' is encrypted'",
      severity: "'High'",
    });
    add('comments', entries, {
      ...inLargeCase,
      author: "'ana'",
      body: "'Disk ' || n || ' has been copied.'",
    });
  })();
  // Gets the workspace and not this connection, so it stands between the transactions: SQLite lets
  // no second connection write while one holds an open write transaction.
  storeItems(
    workspace,
    caseId,
    numberedItems(LARGE_CASE.files).map((item) => ({ ...item, content: item.original_name })),
  );
  db.transaction(() => {
    // At full size every eighth row is an intake, and row n names item n / 8, so that the last
    // row, 4,000,000, names item 500,000.
    const isIntake = `n % ${Math.round(logs / files)} = 0`;
    // Lately, every second row is the large case's.
    const ofCase = `CASE WHEN n > ${logs - 2 * LARGE_CASE.logs} AND n % 2 = 0 THEN ${caseId} WHEN n % 10 > 0 THEN ${caseOf(logs)} END`;
    // At full size the large case gets the even rows after 3,800,000, which makes 100,000. Among
    // the others, rows divisible by 10 match no branch and have no case. The intake message is
    // pasted between single quotes, so it must not contain one.
    add('logs', logs, {
      ts: timeOf(logs),
      level: "'Audit'",
      category: `CASE WHEN ${isIntake} THEN 'Intake' ELSE 'Workstream' END`,
      case_id: ofCase,
      actor: "'ana'",
      message: `CASE WHEN ${isIntake} THEN '${PRIMARY_INTAKE_MESSAGE}' ELSE 'Task added: Ask neighbour ' || n END`,
      meta_json: `CASE WHEN ${isIntake}
        THEN json_object('evidenceId', n / ${Math.round(logs / files)}, 'sha256', digest(n), 'sizeBytes', n)
        ELSE json_object('title', 'Ask neighbour ' || n, 'priority', 'High', 'status', 'Open', 'assignee', 'ana') END`,
    });
  })();
  db.pragma('wal_checkpoint(TRUNCATE)'); // Or the application would do it, at its next write.
  db.close();
  execFileSync('sync'); // Or the first saved change would wait for the disk to take all of it.
  return caseId;
}
