/*
 * Measures how long pages and searches of the evidence library take among 100,000 items. The items
 * are written straight into the database once the application is open, and every query is then
 * sent from the page and timed there. Queries that an earlier answer could shorten get a step
 * before each round, outside the timing, that changes the database or searches for something else.
 */
import { join } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import type { EvidenceLibraryQuery } from '../app/src/shared/evidence/library.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

declare const qelApi: QelApi;

const ITEMS = 100_000;
const CASES = 1_000;
const ROUNDS = 7;
/**
 * The calendar year 2024 at one hour ahead of UTC: it begins at 23:00 UTC on the day before, and
 * its end is no longer part of it.
 */
const YEAR = {
  dateFrom: '2024-01-01',
  dateFromUtc: '2023-12-31T23:00:00.000Z',
  dateTo: '2024-12-31',
  dateToUtcExclusive: '2024-12-31T23:00:00.000Z',
};

const workspace = newFolder('workspace');
const ends: (() => unknown)[] = [];
const { page } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) }, { workspace });
fillLibrary();

let cursor = '';
// Pages can only be reached one after the other: 99 requests, each from where the last one ended,
// lead to the hundredth.
for (let number = 1; number < 100; number++) cursor = (await ask({ cursor })).nextCursor ?? '';

await measureQuery('the first page', 100, {});
await measureQuery('the hundredth page', 100, { cursor });
await measureQuery('a page of one file kind', 100, { fileType: 'other', sortDate: 'asc' });
await measureQuery('a page of one year', 100, YEAR);
await measureQuery('a page of items with notes', 100, { flag: 'hasComments' });
await measureQuery('a page with a new summary', 300, {}, changeDatabase);
await measureQuery('a search with one match', 300, { search: 'KAMERA 77777' }, searchElsewhere);
// Found through the title of the case, 'Einbruch am Südhafen', which all of them share.
await measureQuery('a search that all match', 300, { search: 'hafen' }, searchElsewhere);
for (const end of ends) await end();

async function measureQuery(
  name: string,
  limit: number,
  query: EvidenceLibraryQuery,
  prepare?: () => unknown,
) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await prepare?.();
    const { ms, total } = await ask(query);
    // An empty answer would be fast and prove nothing.
    if (!total) throw new Error(`Nothing found for ${name}.`);
    times.push(ms);
  }
  report(name, median(times), limit, `ms in a library of ${ITEMS} items`);
}

function ask(query: EvidenceLibraryQuery) {
  return page.evaluate(async (options) => {
    const start = performance.now();
    const { total, nextCursor } = await qelApi.evidenceLibrary(options);
    return { ms: performance.now() - start, total, nextCursor };
  }, query);
}

function changeDatabase() {
  return page.evaluate(() => qelApi.evidenceLock(1, 1));
}

/** The host remembers the matches of the last search. */
function searchElsewhere() {
  return ask({ search: 'nothing like this' });
}

/** The names hold letters outside ASCII, which cost a search the most. */
function fillLibrary(): void {
  const { db } = openQelDb({ dbPath: join(workspace, 'qel-data', 'qel.sqlite') });
  // As 7919 and 100,000 share no factor, each item gets a time of its own, in mixed order, 20
  // minutes apart from January 2022 to October 2025: item 1 lies 7919 * 20 minutes after the
  // start, on 20 April 2022. Dividing whole numbers puts items 1 to 100 into case 1 and 101 to 200
  // into case 2. Every 20th item has a flag and every 10th a note.
  db.exec(`
    CREATE TEMP TABLE numbers AS
      WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${ITEMS})
      SELECT n, strftime('%Y-%m-%dT%H:%M:%fZ', '2022-01-01', '+' || (n * 7919 % ${ITEMS} * 20) || ' minutes') AS time,
        '["jpg", "pdf", "mp4", "xlsx", "wav"]' ->> (n % 5) AS extension FROM numbers;
    INSERT INTO cases (id, case_no, title, status)
      SELECT n, 'CASE-2026-' || n, 'Einbruch am Südhafen', 'Active' FROM numbers WHERE n <= ${CASES};
    INSERT INTO evidence (id, case_id, original_name, stored_name, path, doc_type, size_bytes, mime_type,
        imported_by, event_at, created_at, updated_at, sha256_hash, flags_json)
      SELECT n, (n - 1) * ${CASES} / ${ITEMS} + 1, 'Überwachungskamera ' || n || '.' || extension,
        'CASE-2026_EVD_20260101_east-gate_' || n || '.' || extension,
        '/evidence/CASE-2026/CASE-2026_EVD_20260101_east-gate_' || n || '.' || extension, 'EVD', n * 10,
        'application/octet-stream', 'Ana', time, time, time, lower(hex(randomblob(32))), iif(n % 20, NULL, '["Key"]')
      FROM numbers;
    INSERT INTO evidence_notes (evidence_id, note) SELECT n, 'Two men near the east gate.' FROM numbers WHERE n % 10 = 0;`);
  // The table of numbers is temporary and goes with this connection.
  db.close();
}
