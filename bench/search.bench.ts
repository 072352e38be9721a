/*
 * Times the search over a workspace filled with long texts and photos, against one SQL scan of the
 * same database. It first reads the texts in this process, then opens the application on the same
 * workspace, measures how long the host stays silent during a first search, and times three kinds
 * of query. The database connection stays open throughout, because each round needs it for the
 * reference.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { endSearch, readSearchTexts } from '../app/src/db/search/search-jobs.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { createRandom } from '../app/src/shared/test-random.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn, signIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const CASES = 2000;
const LONG_TEXT_WORDS = 1800;
/**
 * In base64 a photo grows to 36,000 characters, which makes 72 million for the 2000 cases.
 */
const PHOTO_BYTES = 27_000;
const WORDS =
  'the a guard door van harbour east gate called back number left at night with two men who saw it and wrote down plate of white Übergabe Hafen склад'.split(
    ' ',
  );

const workspace = newFolder('workspace');
const { db } = openQelDb({ dbPath: join(workspace, 'qel-data', 'qel.sqlite') });
// Must follow the constants above: the function is hoisted, but reading WORDS or CASES before
// their lines ran would throw.
fillWorkspace();

/** One scan that counts the matches of all sections. */
const scan = db.prepare(
  `SELECT ${Object.entries({
    cases: 'title case_no description investigator police_ref legal_ref complaint_ref other_ref',
    case_people: 'first_name last_name role phone email notes',
    case_assets: 'name asset_number serial type location notes',
    case_places: 'street city province country notes',
    case_alarms: 'device_name device_type device_identifier notes',
    case_notes: 'intake investigation conclusion',
    case_statements: 'provider_name provider_role statement_form title body_html original_name',
    'evidence LEFT JOIN evidence_notes ON evidence_id = id':
      'original_name doc_type classification_code note',
    tasks: 'title assignee',
    findings: 'title description',
    comments: 'body author',
    'cases, json_each(vehicles_json)': 'value',
  })
    .map(([table, columns]) => {
      const matches = columns.split(' ').map((column) => `${column} LIKE :pattern`);
      return `(SELECT count(*) FROM ${table} WHERE ${matches.join(' OR ')})`;
    })
    .join(' + ')} AS total`,
);
/**
 * The scan has one subquery per table; for tasks it counts the rows where title LIKE :pattern OR
 * assignee LIKE :pattern. The leading % rules out an index lookup, so whole tables are scanned.
 */
const timeScan = (query: string) => timed(() => scan.get({ pattern: `%${query}%` }));
const reference = 'times one SQL scan that counts the matches';

await measure('all texts read', { reference, limit: 10, rounds: 3 }, async () => {
  const ours = await timed(() => readSearchTexts({ dbPath: db.name, key: null }));
  // Ends the search before the next round, so that it reads the texts anew.
  endSearch();
  // The filled texts do not contain this word, so LIKE has to look through them to the end.
  return { ours, reference: await timeScan('harbinger') };
});

const ends: (() => unknown)[] = [];
const { page, user } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) }, { workspace });
await page.reload();
await signIn(page, user);
const { answer, longestWait } = await requestWhileAsking(page, 'globalSearch', '0170 77777');
// Phone numbers end in n + 60000 for n up to 20,000, so 77777 belongs to person 17,777 alone.
assert.equal(answer.counts.total, 1);
report('the host while the texts are read', longestWait, 50, 'ms until it answers, at worst');

// The word is part of each case's title, Südhafen, and the letter occurs in nearly all long texts,
// so these two match far more than the first.
for (const [name, query, limit] of [
  ['a search with one match', '0170 77777', 0.5],
  ['a search for a word', 'hafen', 0.5],
  ['a search for a letter', 'e', 1.2],
] as const) {
  await measure(name, { reference, limit }, async () => ({
    ours: await page.evaluate(async (text) => {
      const start = performance.now();
      await qelApi.globalSearch(text);
      return performance.now() - start;
    }, query),
    reference: await timeScan(query),
  }));
}
for (const end of ends) await end();
db.close();

function fillWorkspace(): void {
  const { pick } = createRandom(1);
  const longText = () => Array.from({ length: LONG_TEXT_WORDS }, () => pick(...WORDS)).join(' ');
  // One transaction spares a commit per row.
  const fill = db.transaction(() => {
    // The remainder keeps case_id from 1 to 2000: n = 1999 gives 2000 and n = 2000 gives 1. Each
    // case thus gets 10 people and 50 evidence items. Cases come first since the other rows refer
    // to them.
    db.exec(`
      CREATE TEMP TABLE numbers AS
        WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100000)
        SELECT n, n % ${CASES} + 1 AS case_id FROM numbers;
      INSERT INTO cases (id, case_no, title, status, investigator)
        SELECT n, 'CASE-2026-' || n, 'Einbruch am Südhafen', 'Active', 'Ana' FROM numbers WHERE n <= ${CASES};
      INSERT INTO case_people (case_id, first_name, last_name, role, phone, email)
        SELECT case_id, 'Ana', 'Lee ' || n, 'Witness', '0170 ' || (n + 60000), n || '@example.org'
        FROM numbers WHERE n <= 20000;
      INSERT INTO evidence (case_id, original_name, path, doc_type)
        SELECT case_id, 'Überwachungskamera ' || n || '.mp4', '/evidence/' || n, 'EVD' FROM numbers;`);
    const addNote = db.prepare('INSERT INTO case_notes (case_id, intake) VALUES (?, ?)');
    for (let id = 1; id <= CASES; id++) addNote.run(id, `<div>${longText()}</div>`);
    const addVehicle = db.prepare('UPDATE cases SET vehicles_json = ? WHERE id = ?');
    for (let id = 1; id <= CASES; id++) {
      const photo = `data:image/jpeg;base64,${randomBytes(PHOTO_BYTES).toString('base64')}`;
      addVehicle.run(JSON.stringify([{ make: 'Volkswagen', plate: `HH-KT ${id}`, photo }]), id);
    }
    const addStatement = db.prepare(`
      INSERT INTO case_statements
        (case_id, statement_number, body_html, recorded_at, created_by, created_at, updated_at)
      VALUES (?, ?, ?, '', '', '', '')`);
    // Cases 1 to 1000 get three statements and the rest two.
    for (let number = 0; number < 5000; number++) {
      addStatement.run((number % CASES) + 1, number, `<p>${longText()}</p>`);
    }
  });
  fill();
}
