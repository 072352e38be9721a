/*
 * Measures how fast the application answers for the graph of a few cases and how fast it prints a
 * large one as a PDF, on a workspace of 2,001 cases written straight into its database. The graph
 * times are divided by the time of reading the tables here, so that they depend less on the
 * machine. Each round changes the database before the first request and again before the longest
 * wait is taken, while the second request follows the first without a change. The PDF is compared
 * with the browser printing a table of equal length, and its text is checked at the end.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type Database from 'better-sqlite3-multiple-ciphers';
import { buildPdfDocument } from '../app/src/ipc/reports/export-style.ts';
import { buildPdfTable } from '../app/src/ipc/reports/pdf-table.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { findBrowser } from '../app/src/shell/find-browser.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { newFolder } from '../tests/open-app.ts';
import { readPdfText } from '../tests/reports/printed-pdf.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const CASES = 2_000;
const PEOPLE = 5;
const FILES = 25;
/**
 * The last id, so that its file numbers, which start at 2001 * 25 = 50025, run into those of no
 * other case: case 2000 ends at 50024.
 */
const LARGE_CASE = CASES + 1;
/** Of the large case: itself, its vehicle, its people with a phone and an e-mail address each, and files. */
const RECORDS = 1_000;
const ROUNDS = 7;
const TABLES = ['cases', 'case_people', 'case_places', 'case_assets', 'case_alarms', 'evidence', 'case_tags'];

/** In every case, the first person is known in others, and every second person has a photo. */
function fillWorkspace(db: Database.Database): void {
  const photo = `data:image/jpeg;base64,${'A'.repeat(20_000)}`;
  const addCase = db.prepare(`
    INSERT INTO cases (id, case_no, title, status, opened_at, vehicles_json)
    VALUES (:id, 'CASE-' || :id, 'The matter of ' || :id, 'Active', '2026-01-05', :vehicles)`);
  const addPerson = db.prepare(`
    INSERT INTO case_people (case_id, first_name, last_name, role, phone, email, photo)
    VALUES (:id, 'First ' || :person, 'Last ' || :person, 'Witness', '+45 1000' || :person,
      'p' || :person || '@example.org', :photo)`);
  const addFile = db.prepare(`
    INSERT INTO evidence (case_id, original_name, stored_name, path, item_type, size_bytes, sha256_hash)
    VALUES (:id, 'photo-' || :file || '.jpg', :file || '.jpg', '/evidence/' || :file, 'file', 12345,
      printf('%064d', :file))`);
  for (let id = 1; id <= LARGE_CASE; id++) {
    // Plates repeat after 1,500 cases: case 1501 has the plate of case 1, though its vehicle has
    // an entity id of its own.
    addCase.run({ id, vehicles: JSON.stringify([{ _qelEntityId: `v-${id}`, plate: `AB ${id % 1500}` }]) });
    for (let number = 0; number < PEOPLE; number++) {
      // The remainder makes the first person recur: cases 1, 501, 1001, 1501 and 2001 all have
      // person 1001. The others follow from the case id, so the second person of case 2001 is 1000
      // + 10005 + 1 = 11006.
      const person = 1000 + (number ? id * PEOPLE + number : id % 500);
      addPerson.run({ id, person, photo: person % 2 ? photo : null });
    }
    // For the large case 1000 - 2 - 15 = 983 files, as the case and its vehicle are two records
    // and each of the five people counts as three.
    const files = id === LARGE_CASE ? RECORDS - 2 - 3 * PEOPLE : FILES;
    for (let number = 0; number < files; number++) addFile.run({ id, file: id * FILES + number });
  }
}

function readTables(db: Database.Database): void {
  // Photos, over 20,000 characters each, stay out of the reading: they would lengthen the
  // reference and so make the ratios look better than they are.
  const columnsOf = db
    .prepare("SELECT group_concat(name) FROM pragma_table_info(?) WHERE name <> 'photo'")
    .pluck();
  for (const table of TABLES) db.prepare(`SELECT ${columnsOf.get(table)} FROM ${table}`).all();
}

/**
 * Filled by openSignedIn with what has to be undone, and run in the same order by the last line.
 */
const ends: (() => unknown)[] = [];
const folder = newFolder('pdfs');
const pdfs = Array.from({ length: 6 }, (_, index) => join(folder, `${index}.pdf`));
const { page, workspace } = await openSignedIn(
  { after: (end) => ends.push(end as () => unknown) },
  { dialogs: pdfs },
);
inDatabase(workspace, fillWorkspace);
/**
 * Case 1 is not among those asked for, so the database changes but the requested graph does not.
 */
const changeAnything = () =>
  inDatabase(workspace, (db) => db.prepare("UPDATE cases SET title = title || '.' WHERE id = 1").run());

const caseIds = [10, 20, 30, 40, 50];
/** Until the page has the answer. */
const askForFive = () =>
  page.evaluate(async (ids) => {
    // The clock runs in the page, so the messages between this process and the browser do not
    // count.
    const start = performance.now();
    await qelApi.graphGetAllData({ caseIds: ids });
    return performance.now() - start;
  }, caseIds);
const times = {
  reference: [] as number[],
  first: [] as number[],
  later: [] as number[],
  wait: [] as number[],
};
for (let round = 0; round < ROUNDS; round++) {
  times.reference.push(await timed(() => inDatabase(workspace, readTables)));
  changeAnything();
  times.first.push(await askForFive());
  times.later.push(await askForFive());
  changeAnything();
  times.wait.push((await requestWhileAsking(page, 'graphGetAllData', { caseIds })).longestWait);
}
const reading = median(times.reference);
const reference = `reading the tables of ${CASES} cases (${reading.toFixed(0)} ms)`;
report('graph of five cases, at first', median(times.first) / reading, 1.2, reference);
report('graph of five cases, again', median(times.later) / reading, 0.33, reference);
report('the same, for others', median(times.wait), 50, 'ms until the host answers, at worst');

/** The browser on its own, with a list as long as that of the PDF. */
async function printList(): Promise<void> {
  const columns = ['Source', 'Source type', 'Relationship', 'Target', 'Target type', 'Notes'].map(
    (title) => ({
      title,
      width: 16,
      cell: (row: number) => `${title} ${row}`,
    }),
  );
  const list = join(folder, 'list.html');
  // Built with the application's own functions, so that both sides print the same kind of
  // document.
  const body = buildPdfTable(
    columns,
    Array.from({ length: RECORDS }, (_, row) => row),
  );
  writeFileSync(list, buildPdfDocument({ title: 'List', body }));
  // The profile in the temporary folder keeps this run apart from a browser that is already open.
  const flags = [
    '--headless',
    '--no-sandbox',
    `--user-data-dir=${folder}/profile`,
    `--print-to-pdf=${list}.pdf`,
  ];
  await promisify(execFile)(findBrowser(), [...flags, list]);
}

await measure(
  'PDF of 1,000 records',
  { reference: 'the browser printing such a list', limit: 3 },
  async () => {
    const ours = await timed(async () => {
      const answer = await page.evaluate((caseId) => qelApi.graphExportPdf({ caseId }), LARGE_CASE);
      assert.ok(answer.ok, JSON.stringify(answer));
    });
    // The whole of printList is timed, so writing its HTML counts towards the reference too.
    return { ours, reference: await timed(printList) };
  },
);
// Also proves the sum made in fillWorkspace: a change to what a case holds must keep it at 1,000.
assert.match(readPdfText(readFileSync(pdfs[0] as string)), /1000 RECORDS/);
for (const end of ends) await end();
