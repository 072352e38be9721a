/*
 * Measures the path work of a sign-in when there is nothing to move. It fills a database with
 * 100,000 items whose paths already lie under the evidence folder, runs the two steps five times,
 * and reports the median time and the number of rows written, for which the limit is zero.
 */
import { join, sep } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { migrateCustodyMedia } from '../app/src/ipc/custody/custody-media-migration.ts';
import { newFolder } from '../tests/open-app.ts';
import { median, report, timed } from './measure.ts';

const ITEMS = 100_000;
const CASES = 1_000;

const dataDir = newFolder('workspace');
const evidenceRoot = join(dataDir, 'evidence');
const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
// Integer division gives each case 100 items in a row: items 1 to 100 go to case 1, and item 101
// to 100 * 1,000 / 100,000 + 1 = 2.
db.db.exec(`
  CREATE TEMP TABLE numbers AS
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${ITEMS})
    SELECT n, (n - 1) * ${CASES} / ${ITEMS} + 1 AS case_id, 'EVD_20260101_east-gate_' || n || '.mp4' AS name FROM numbers;
  INSERT INTO cases (id, case_no, status) SELECT n, 'CASE-' || n, 'Active' FROM numbers WHERE n <= ${CASES};`);
db.db
  .prepare(`
    INSERT INTO evidence (case_id, original_name, stored_name, path, item_type, size_bytes, sha256_hash)
    SELECT case_id, name, name, :root || 'CASE-' || case_id || :sep || name, 'file', n, lower(hex(randomblob(32)))
    FROM numbers`)
  .run({ root: evidenceRoot + sep, sep });

/**
 * Counts the rows this connection has changed since it was opened, so the difference from the
 * count before the rounds is what the rounds wrote.
 */
const writes = db.db.prepare<[], number>('SELECT total_changes()').pluck();
const writesBefore = writes.get() ?? 0;
const times: number[] = [];
for (let round = 0; round < 5; round++) times.push(await timed(relocateAsAtSignIn));
report('the path rewrite at sign-in', median(times), 300, `ms for ${ITEMS} items that are in place`);
report('its writes', (writes.get() ?? 0) - writesBefore, 0, 'rows');
db.db.close();

/** The two steps alone: the channel's time also holds the list of cases. */
async function relocateAsAtSignIn(): Promise<void> {
  await migrateCustodyMedia({ db, evidenceRoot });
  db.rewriteEvidencePaths(evidenceRoot, { rewriteCustodyMedia: false });
}
