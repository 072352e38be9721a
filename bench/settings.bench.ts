/*
 * Measures how long Settings takes to show the usage counts of priority tags in a large workspace.
 * The database is filled and closed before the application opens it. Each round goes to the
 * reports first, then timeUntilCounted clicks back to Settings inside the page and waits until the
 * count is there.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../app/src/db/sqlite-driver.ts';
import { newFolder, settled } from '../tests/open-app.ts';
import { openSettings } from '../tests/settings/open-settings.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

const CASES = 10_000;
const FILES_PER_CASE = 3;
const ROUNDS = 7;

const workspace = newFolder('workspace');
mkdirSync(join(workspace, 'qel-data'));
const { db } = prepareCaseDatabase(openSqliteDatabase(join(workspace, 'qel-data', 'qel.sqlite'))).unit;
db.exec(`
  WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${CASES})
  INSERT INTO cases (case_no, title, status, type, priority, location_code, classification_code, updated_at)
  SELECT 'CASE-' || n, 'Burglary at the warehouse ' || n, 'Active', 'Fraud', 'HIGH', 'HO', 'PUB', '2026-01-01' FROM numbers`);
for (let file = 0; file < FILES_PER_CASE; file++) {
  db.exec("INSERT INTO evidence (case_id, doc_type, priority_tag) SELECT id, 'DOC', 'HIGH' FROM cases");
}
db.close();

const ends: (() => unknown)[] = [];
const { page } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) }, { workspace });
// Settings is opened once on this list, because the timed click goes to Settings alone and then
// looks for a row of the list.
await openSettings(page, 'priority-tags');
const times: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  await page.click('#nav-reports');
  await settled(page);
  // Cases and evidence both carry HIGH, so 10,000 * (1 + 3) gives 40000 as the expected text.
  times.push(await page.evaluate(timeUntilCounted, String(CASES * (1 + FILES_PER_CASE))));
}
report('opening Settings', median(times), 150, `ms until the usage counts of ${CASES} cases are drawn`);
for (const end of ends) await end();

/** Runs in the page. */
async function timeUntilCounted(expected: string): Promise<number> {
  const start = performance.now();
  document.getElementById('nav-settings')?.click();
  // Looked up once, straight after the click: the row must be there by then, while its count may
  // still be empty.
  const count = document.querySelector('#priority-tag-list tr:nth-child(2) .stt-list-count');
  // The frame request gets resolve as its callback, so each pass waits one frame.
  do await new Promise(requestAnimationFrame);
  while (!count?.textContent);
  if (count.textContent !== expected) throw new Error(`The count is ${count.textContent}.`);
  return performance.now() - start;
}
