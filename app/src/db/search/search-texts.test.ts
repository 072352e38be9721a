/*
 * Tests the search of a whole database against known answers. The first test has two users change
 * one database at random and compares each section with a plain SQL scan, which takes no part in
 * the code under test but must return the same ids in the same order. The others fill a small
 * database by hand and pin down wildcards, the borders between texts, namesakes, limits and
 * excerpts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { GlobalSearchResult, SearchSection } from '../../shared/search/search-result.ts';
import { createRandom } from '../../shared/test-random.ts';
import { openQelDb, type QelDb } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import { createSearchTexts } from './search-texts.ts';

const go = () => {};

/** For each section, a query that returns the id and all searched texts of its records in open cases. */
const PLAIN_SCANS: Readonly<Record<SearchSection, string>> = {
  cases: scan(
    'cases',
    'id',
    'title case_no description investigator police_ref legal_ref complaint_ref other_ref',
  ),
  people: scan('case_people', 'case_id', 'first_name last_name role phone email notes'),
  assets: scan('case_assets', 'case_id', 'name asset_number serial type location notes'),
  vehicles: scanList('vehicles_json'),
  orgs: scanList('orgs_json'),
  places: scan('case_places', 'case_id', 'street city province country notes'),
  alarms: scan('case_alarms', 'case_id', 'device_name device_type device_identifier notes'),
  notes: scan('case_notes', 'case_id', 'intake investigation conclusion', 'case_id'),
  statements: scan(
    'case_statements',
    'case_id',
    'provider_name provider_role statement_form title body_html original_name',
  ),
  files: scanItems("<> 'physical'"),
  physical: scanItems("= 'physical'"),
  tasks: scan('tasks', 'case_id', 'title assignee'),
  findings: scan('findings', 'case_id', 'title description'),
  comments: scan('comments', 'case_id', 'body author'),
};

/**
 * Joins the columns with a bar, which none of the random queries contains, so no match runs from
 * one column into the next. Without coalesce, a single null would make the whole text null. The
 * first column selected must be the id that idOf gives for a hit: for notes, that of the case.
 */
function scan(table: string, caseId: string, texts: string, id = 'id'): string {
  const searched = texts.split(' ').map((column) => `coalesce(${column}, '')`);
  return `SELECT ${id} FROM ${table} WHERE ${caseId} IN (SELECT id FROM cases WHERE archived = 0)
    AND qel_unicode_includes(${searched.join(" || '|' || ")}, ?) ORDER BY 1 DESC`;
}

/**
 * concat_ws leaves out nulls, so it needs no coalesce. The files are all that isn't physical here,
 * while the search names their types one by one: an item of a further type would show up as a
 * difference.
 */
function scanItems(type: string): string {
  return `SELECT id FROM evidence WHERE case_id IN (SELECT id FROM cases WHERE archived = 0)
    AND item_type ${type} AND qel_unicode_includes(concat_ws('|', original_name, doc_type, classification_code,
      (SELECT note FROM evidence_notes WHERE evidence_id = id)), ?) ORDER BY 1 DESC`;
}

/**
 * Gives one row per record, so a case with two matching vehicles is listed twice, as in the hits.
 * The identity is removed because the search ignores it too. The id needs its table's name, since
 * json_each has a column id as well.
 */
function scanList(column: string): string {
  return `SELECT cases.id FROM cases, json_each(coalesce(${column}, '[]')) WHERE archived = 0
    AND qel_unicode_includes(json_remove(value, '$._qelEntityId'), ?) ORDER BY 1 DESC`;
}

/**
 * Something that a change can pick: a record and its case. In the queries for cases, both are the
 * same id.
 */
interface Row {
  readonly id: number;
  readonly caseId: number;
}

const OPEN_CASES = 'SELECT id, id AS caseId FROM cases WHERE archived = 0';
const ARCHIVED_CASES = 'SELECT id, id AS caseId FROM cases WHERE archived = 1';
/** The records in open cases. */
const allOf = (table: string, condition = 'TRUE') =>
  `SELECT id, case_id AS caseId FROM ${table} WHERE case_id IN (SELECT id FROM cases WHERE archived = 0) AND ${condition}`;

/**
 * The query in the middle lists the rows that the change is possible for, and one of them is then
 * passed to it.
 */
type Change = readonly [name: string, among: string, change: (row: Row) => unknown];

/** Every kind of change by a user, and the query for what it can change. */
function listChanges(db: QelDb, { next, pick }: ReturnType<typeof createRandom>): readonly Change[] {
  // So few words that queries often hit, in several scripts, with accents and in upper and lower
  // case.
  const word = () => pick('Иванов', 'Österreich', 'bmw', 'ADA', 'Zoë', '張偉', '0170 555', 'علي', 'x');
  const words = () => `${word()} ${word()}`;
  const actor = 'ann';
  // A change that can happen to any open case and needs only its id.
  const ofCase = (name: string, change: (caseId: number) => unknown): Change => [
    name,
    OPEN_CASES,
    ({ caseId }) => change(caseId),
  ];
  // The patch is a function, so its words are drawn when the change is made and not when the list
  // is built.
  const editCase = (name: string, patch: () => object): Change =>
    ofCase(name, (caseId) => db.updateCase(caseId, { actor, ...patch() }));
  // Building the list changes nothing and draws no random numbers, so it can be built anew for
  // each change, and once more at the end for its length. The query for a new case returns a
  // single made-up row, as creating one is possible at any time.
  return [
    [
      'create case',
      'SELECT 0 AS id',
      () => db.createCase({ actor, caseNo: `C-${next(1e6)}`, title: words(), investigator: word() }),
    ],
    editCase('texts', () => ({ title: words(), description: words(), refs: { police: word() } })),
    editCase('vehicle', () => ({ vehicles: { add: { make: word(), plate: word() } } })),
    editCase('organisations', () => ({ orgs: [{ name: word(), contacts: word() }] })),
    ofCase('notes', (id) =>
      db.updateNotes(id, { actor, intake: `<div>${words()}</div>`, conclusion: word() }),
    ),
    ofCase('add person', (id) =>
      db.addCasePerson(id, { firstName: word(), lastName: word(), phone: word() }, actor),
    ),
    [
      'edit person',
      allOf('case_people'),
      ({ caseId, id }) => db.updateCasePerson(caseId, id, { lastName: word(), notes: words() }, actor),
    ],
    ['remove person', allOf('case_people'), ({ caseId, id }) => db.removeCasePerson(caseId, id, actor)],
    ofCase('asset', (id) => db.addCaseAsset(id, { name: word(), serial: word() }, actor)),
    ofCase('place', (id) => db.addCasePlace(id, { street: word(), city: word() }, actor)),
    ofCase('alarm', (id) => db.addCaseAlarm(id, { deviceName: word(), notes: word() }, actor)),
    ofCase('file', (id) =>
      db.addEvidence(id, { originalName: words(), docType: word(), path: `/${next(9999)}` }),
    ),
    ofCase('physical item', (id) => db.addPhysicalEvidence(id, { originalName: words(), actor })),
    [
      'evidence note',
      allOf('evidence'),
      ({ caseId, id }) => db.editEvidenceNote({ caseId, evidenceId: id }, words(), actor),
    ],
    [
      'evidence type',
      allOf('evidence'),
      ({ caseId, id }) => db.editEvidenceMetadata({ caseId, evidenceId: id }, { doc_type: word() }, actor),
    ],
    [
      'remove file',
      allOf('evidence', "item_type <> 'physical'"),
      ({ caseId, id }) => db.removeEvidenceWithAudit({ caseId, evidenceId: id }, actor),
    ],
    ofCase('statement', (id) => db.createStatementDraft(id, { actor, title: word(), providerName: word() })),
    [
      'edit statement',
      allOf('case_statements', "status = 'draft'"),
      ({ id }) => {
        // Read right before the update, which names the version it expects: the other user may
        // have edited the same draft since.
        const { editVersion } = db.requireStatement(id);
        db.updateStatementDraft(id, {
          actor,
          expectedEditVersion: editVersion,
          bodyHtml: `<p>${words()}</p>`,
        });
      },
    ],
    ofCase('add task', (id) => db.addTask(id, { title: words(), assignee: word() }, actor)),
    ['edit task', allOf('tasks'), ({ caseId, id }) => db.updateTask(caseId, id, { title: word() }, actor)],
    ['delete task', allOf('tasks'), ({ caseId, id }) => db.deleteTask(caseId, id, actor)],
    ofCase('add finding', (id) => db.addFinding(id, { title: word(), description: words() }, actor)),
    ['delete finding', allOf('findings'), ({ caseId, id }) => db.deleteFinding(caseId, id, actor)],
    ofCase('add comment', (id) => db.addComment(id, { body: words() }, actor)),
    ['delete comment', allOf('comments'), ({ caseId, id }) => db.deleteComment(caseId, id, actor)],
    ofCase('archive', (caseId) => {
      // Archiving comes last, after the drafts are voided, a conclusion is written and the case is
      // closed.
      for (const { id, status, editVersion } of db.listStatements(caseId)) {
        if (status === 'draft') db.voidStatementDraft(id, { actor, expectedEditVersion: editVersion });
      }
      db.updateNotes(caseId, { actor, conclusion: word() });
      db.updateCase(caseId, { actor, status: 'Closed' });
      db.archiveCase(caseId, actor);
    }),
    ['restore', ARCHIVED_CASES, ({ id }) => db.restoreCase(id, actor)],
    ['purge', ARCHIVED_CASES, ({ id }) => db.purgeCase(id, actor)],
  ];
}

test('after random changes by two users the search finds what a plain scan finds', () => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'search-')), 'qel.sqlite');
  // Two connections to one file. The search below reads through the first, so it must also notice
  // what the second has written.
  const [db, colleague] = [openQelDb({ dbPath }), openQelDb({ dbPath })];
  // One object serves all rounds, so anything it kept from an earlier search and failed to renew
  // would show up as a difference.
  const texts = createSearchTexts();
  const random = createRandom(7);
  for (let number = 1; number <= 8; number++) db.createCase({ caseNo: `A-${number}` });
  // Hits for vehicles, organisations and notes have no id of their own, and their scans return the
  // id of the case.
  const idOf = (hit: { readonly id?: number; readonly caseId: number }) => hit.id ?? hit.caseId;
  const made = new Set<string>();
  // Makes one random change as one of the two users. If there is nothing to change yet, such as no
  // archived case to restore, it does nothing, and the kind doesn't count as made.
  function changeSomething(): void {
    const user = random.pick(db, colleague);
    const [name, among, change] = random.pick(...listChanges(user, random));
    const rows = user.db.prepare<[], Row>(among).all();
    if (!rows.length) return;
    change(random.pick(...rows));
    made.add(name);
  }
  let found = 0;
  // Up to 1500 changes in all, with a search after every ten. Each search is compared in 14
  // sections, which makes 2100 comparisons.
  for (let round = 0; round < 150; round++) {
    for (let change = 0; change < 10; change++) changeSomething();
    // Some differ from the stored words in case or stop in the middle of one. The e with a
    // separate diaeresis must find "Zoë", and "make" occurs only as a member name in the JSON of
    // vehicles.
    const query = random.pick(
      'иванов',
      'öster',
      'BMW',
      'ada',
      'zoe\u0308',
      '張',
      '70 55',
      'علي',
      'x',
      'a b',
      'make',
    );
    const result = texts.search(db.db, query, go);
    for (const [section, sql] of Object.entries(PLAIN_SCANS) as [SearchSection, string][]) {
      const ids = db.db.prepare<[string], number>(sql).pluck().all(query);
      // A section returns at most a hundred hits, but its count covers all of them.
      assert.deepEqual(result[section].map(idOf), ids.slice(0, 100), `${query} in ${section}`);
      assert.equal(result.counts[section], ids.length);
      found += ids.length;
    }
  }
  // Two empty lists are equal as well, so the comparisons prove something only if enough was
  // found.
  assert.ok(found > 1000);
  assert.equal(made.size, listChanges(db, random).length, 'Every kind of change was made.');
  db.db.close();
  colleague.db.close();
});

/** Searches a database whose first case holds one of each kind of text. */
function searchIn(fill: string) {
  // The cases get the ids 1 and 2, which the statements in fill refer to. The second is archived,
  // so its records must stay out of the results.
  const { db } = openTestDatabase({ title: 'Österreich AG' }, { title: 'closed', archived: 1 });
  db.exec(fill);
  const texts = createSearchTexts();
  return (query: string): GlobalSearchResult => texts.search(db, query, go);
}

test('a query is plain text but for its wildcards, and never runs from one text into the next', () => {
  // The letters "bmwz" occur nowhere else, so a hit for them would mean that photos are searched.
  const photo = 'data:image/jpeg;base64,bmwz';
  // Among the data are a zero character inside a title, a task without a title, a vehicle stored
  // as plain text and a list of organisations that isn't valid JSON.
  const search = searchIn(`
    INSERT INTO case_people (case_id, first_name, last_name, role, phone)
      VALUES (1, 'Ada', 'Lee', '50% owner', '0170 555 12'), (2, 'Ada', 'Archived', '', '');
    INSERT INTO case_notes (case_id, intake, conclusion)
      VALUES (1, '<b>R</b>&amp;D <i>costs', '<div>one</div><div>two &lt;b&gt;</div>');
    INSERT INTO tasks (case_id, title) VALUES (1, 'a' || char(0) || 'b_c'), (1, NULL);
    UPDATE cases SET vehicles_json = '[{"make":"BMW","model":"X5","photo":"${photo}","year":1999},"old"]',
      orgs_json = '[{"damaged' WHERE id = 1`);
  // A section is named once for each hit. "lee50" would match if the last name ran on into the
  // role, and "0170%ada" if a wildcard reached from the phone number into another text. "%_" asks
  // for any one character, so it finds every record with some text, but not the task whose title
  // is null. The two very long queries must come to an end without a match.
  const rows: [query: string, ...found: string[]][] = [
    ['ada lee', 'people'],
    ['ÖSTERREICH', 'cases'],
    ['lee50'],
    ['lee\0' + '50'],
    ['a\0b'],
    ['0170%12', 'people'],
    ['0170%ada'],
    ['a_a', 'people'],
    ['%_', 'cases', 'people', 'vehicles', 'vehicles', 'notes', 'tasks'],
    ['r&d', 'notes'],
    ['one two <b>', 'notes'],
    ['strong'],
    ['bmwz'],
    ['bmw x5', 'vehicles'],
    ['old', 'vehicles'],
    ['lee%'.repeat(5000)],
    [`ada_${'_('.repeat(50_000)}`],
    [' \0 '],
  ];
  for (const [query, ...expected] of rows) {
    const { counts, ...sections } = search(query);
    // Lists the sections in the order of the result, which is why the expected names above follow
    // that order.
    const found = Object.entries(sections).flatMap(([section, hits]) => hits.map(() => section));
    // The message is cut because the longest query has 100,004 characters.
    assert.deepEqual([found, counts.total], [expected, expected.length], query.slice(0, 20));
  }
  // A blank query gets no counts for single sections, just the total.
  assert.deepEqual(search(' ').counts, { total: 0 });
  assert.equal(search('old').vehicles[0]?.name, 'old');
});

test('namesakes of a case are found by their name, and told apart by their numbers', () => {
  // The people get the ids 1 to 4. The update reopens the second case, so that its person is found
  // too.
  const search = searchIn(`
    INSERT INTO case_people (case_id, first_name, last_name)
      VALUES (1, 'Unknown', 'Male'), (1, 'Sven', 'Holt'), (1, 'unknown', 'male'), (2, 'Unknown', 'Male');
    UPDATE cases SET archived = 0`);
  // Person 4 shares the name only with people of another case and gets no number. Persons 1 and 3
  // are namesakes although one is written in lower case.
  assert.deepEqual(
    search('unknown male').people.map(({ id, number }) => [id, number]),
    [
      [4, undefined],
      [3, '3'],
      [1, '1'],
    ],
  );
  assert.equal(search('Unknown Male (no. 3)').people.length, 3, 'as papers name him');
});

test('a section returns its newest hundred and counts all; a note is quoted around the hit', () => {
  // The note of item 7 contains the word as well, yet the item must count only once.
  const search = searchIn(`
    WITH RECURSIVE numbers (id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM numbers WHERE id < 250)
      INSERT INTO evidence (case_id, original_name) SELECT 1, 'scan ' || id FROM numbers;
    INSERT INTO evidence_notes (evidence_id, note) VALUES (7, 'scan of a scan');
    INSERT INTO case_notes (case_id, intake, conclusion)
      VALUES (1, 'nothing', '<p>${'word '.repeat(20)}Scan ${'word '.repeat(40)}</p>')`);
  const { files, notes, counts } = search('scan');
  // Of the ids 1 to 250 the newest hundred are 250 down to 151.
  assert.deepEqual([files.length, files[0]?.id, files.at(-1)?.id, counts.files], [100, 250, 151, 250]);
  const [note] = notes;
  // Twenty times "word " puts 100 characters before the hit. The excerpt leaves out the beginning,
  // so the hit stands at 41 instead of 100, and its 122 characters are two more than the limit for
  // notes.
  assert.deepEqual(
    [note?.matchSection, note?.snippet.length, note?.snippet.indexOf('Scan')],
    ['conclusion', 122, 41],
  );
});
