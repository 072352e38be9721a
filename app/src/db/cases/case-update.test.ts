/*
 * Runs case updates and note updates through the repositories on a test database and compares the
 * stored row, the entity links and the audit log afterwards. `openCase` makes one case with the
 * given columns and hands out small readers for these three. Several tests call `updateCase`
 * repeatedly, since what counts is the difference from the step before: a repeated change must
 * leave no audit row, and a stale one must change nothing. Links are planted under old ids made of
 * case and place, to see them go over to lasting identities.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import type { CaseRow } from './case-statements.ts';

function openCase(given: Partial<CaseRow> = {}) {
  const { db, unit, audit } = openTestDatabase(given);
  const cases = createRepositories(unit);
  // The workspace that the map pin in the vehicle test refers to.
  db.exec("INSERT INTO case_map_workspaces VALUES ('mapws-1', 1, 'Map', 1, 'Ana', '', '')");
  const row = () => db.prepare('SELECT * FROM cases WHERE id = 1').get() as CaseRow;
  // Makes the case itself the target unless told otherwise. A source id such as "1_0" means case 1
  // and the entry at place 0 of its list.
  const link = (id: string, sourceType: string, sourceId: string, targetType = 'case', targetId = '1') =>
    db
      .prepare(`
        INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id)
        VALUES (?, '1', ?, ?, ?, ?)`)
      .run(id, sourceType, sourceId, targetType, targetId);
  // Shows the source ids alone, by link id; a changed target doesn't appear here. With `raw()`
  // each row is a pair, as `fromEntries` needs it.
  const links = () =>
    Object.fromEntries(
      db.prepare<[], [string, string]>('SELECT id, source_id FROM case_entity_links ORDER BY id').raw().all(),
    );
  return { db, cases, audit, row, link, links };
}

const json = (list: readonly unknown[]) => JSON.stringify(list);
const conclusion = { conclusion: '<p>Solved</p>' };

describe('a case update', () => {
  test('changes what it names, and tells it in one audit row', () => {
    // Title and description differ from the start, so the new title must not be carried over to
    // the description.
    const { db, cases, audit, row } = openCase({ title: 'Old', description: 'Long', investigator: 'Ana' });
    cases.updateCase(1, {
      title: ' New ',
      description: null,
      priority: 2,
      refs: { police: '77' },
      actor: 'Bo',
    });
    // Names no field, so the single audit row expected below also proves that an empty update is
    // not logged.
    cases.updateCase(1, { actor: 'Bo' });
    const { title, description, investigator, priority, police_ref } = row();
    // A null description counts as not sent, and the number 2 is stored as text. The title keeps
    // its blanks in the column, while the audit message shows it trimmed.
    assert.deepEqual(
      [title, description, investigator, priority, police_ref],
      [' New ', 'Long', 'Ana', '2', '77'],
    );
    assert.deepEqual(audit(), ['Case updated: title from Old to New; priority set to 2; police ref']);
    assert.equal(db.prepare('SELECT actor FROM logs').pluck().get(), 'Bo');
  });

  test('tells what codes mean, and keeps it with the row when the settings change', () => {
    const { db, cases, audit } = openCase({ priority: '2', location_code: 'GONE' });
    const places = [{ code: 'ho', name: 'Head Office' }, 'Yard'];
    // The setting has "ho" in small letters and an entry that is a bare text; the codes "HO" and
    // "Yard" must both find their names.
    cases.setSetting('locations', places);
    cases.updateCase(1, { priority: 'CRIT' });
    cases.updateCase(1, { classificationCode: 'PUB' });
    cases.updateCase(1, { locationCode: 'HO' });
    cases.updateCase(1, { locationCode: 'Yard' });
    assert.deepEqual(audit(), [
      'Case priority changed from 2 to Critical',
      'Case classification updated: Public',
      'Case location updated: Head Office',
      'Case location updated: Yard',
    ]);
    const logged = db.prepare<[], string>('SELECT meta_json FROM logs WHERE id = 3').pluck().get();
    // "GONE" is in no setting, so the change has a name for the new code and none for the old one.
    const change = { field: 'location_code', label: 'location', before: 'GONE', after: 'HO' };
    assert.deepEqual(JSON.parse(logged ?? ''), { changes: [{ ...change, afterName: 'Head Office' }] });
    // The patch doesn't send a priority, yet the outdated one under `expected` is enough to refuse
    // it.
    const isSeen = { classificationCode: 'CONF', expected: { priority: 'LOW', classificationCode: 'INT' } };
    assert.throws(
      () => cases.updateCase(1, isSeen),
      /priority is now “Critical”.*Critical\), its classification is now “Public” \(.*Public\)\./,
    );
  });

  test('tells all changes in its audit row, whatever the length of a text', () => {
    // The two texts differ in their last three characters alone, so a log that cut them at the end
    // would show no difference.
    const start = 'Ж'.repeat(30_000);
    const { db, cases } = openCase({ description: `${start}old` });
    cases.updateCase(1, { description: `${start}new`, classificationCode: 'PUB' });
    const { changes } = JSON.parse(db.prepare('SELECT meta_json FROM logs').pluck().get() as string);
    assert.deepEqual(
      changes.map((one: { after: string }) => one.after.slice(-5)),
      ['ЖЖnew', 'PUB'],
    );
  });

  test('applies a change of references to the stored ones', () => {
    const { cases, audit, row } = openCase({ police_ref: 'P-1, Theirs', legal_ref: 'L-1' });
    const change = { refs: { police: { add: ['P-2', 'Theirs'], remove: ['P-1'] } } };
    assert.deepEqual(cases.updateCase(1, change).refs, { police: 'Theirs, P-2' });
    // The same change again finds P-1 gone and P-2 present. It comes to the same text, so the
    // audit log stays at one row.
    cases.updateCase(1, change);
    assert.deepEqual([row().police_ref, row().legal_ref, audit().length], ['Theirs, P-2', 'L-1', 1]);
  });

  test('names everything that colleagues have changed since it was shown, and each of them', () => {
    const { cases, row } = openCase({ title: 'Old', location_code: 'N', type: 'Theft' });
    cases.updateCase(1, { type: 'Arson', locationCode: 'S', actor: 'Bo' });
    cases.updateCase(1, { title: 'Fire', actor: 'Cem' });
    // All three are out of date by now, but the type that is sent, Arson, is what Bo has stored
    // already. The refusal therefore names title and location, each with the colleague who changed
    // it.
    const expected = { title: 'Old', type: 'Theft', locationCode: 'N' };
    assert.throws(() => cases.updateCase(1, { title: 'Mine', type: 'Arson', locationCode: 'E', expected }), {
      message:
        /^The case's title is now “Fire” \(Cem, .*\), its location is now “S” \(Bo, .*\)\. Nothing of yours/,
    });
    assert.deepEqual([row().title, row().location_code], ['Fire', 'S']);
    // 900 characters, so the part that Bo adds comes far behind the start. The message has to show
    // that end, and Bo has to be found although the text is long.
    const report = 'Seen at the gate. '.repeat(50);
    cases.updateCase(1, { description: report });
    cases.updateCase(1, { description: `${report}Theirs`, actor: 'Bo' });
    const stale = { description: `${report}Mine`, expected: { description: report } };
    assert.throws(() => cases.updateCase(1, stale), /Theirs” \(Bo, /);
  });

  test('closes a case that is finished, and opens it again', () => {
    const { db, cases, row } = openCase();
    cases.setSetting('retention', { closed_to_archive_days: 30 });
    const close = (status = 'Closed') => cases.updateCase(1, { status });
    assert.throws(() => close(), {
      message: 'A substantive conclusion is required before closing the case.',
    });
    cases.updateNotes(1, conclusion);
    const draft = db.prepare(
      "INSERT INTO case_statements (case_id, statement_number, recorded_at, created_by, created_at, updated_at) VALUES (1, ?, '', '', '', '')",
    );
    draft.run(1);
    assert.throws(() => close(), { message: 'Finalize or void 1 draft Statement before closing the case.' });
    draft.run(2);
    assert.throws(() => close(), { message: 'Finalize or void 2 draft Statements before closing the case.' });
    // A voided statement no longer stands in the way of closing.
    db.exec("UPDATE case_statements SET status = 'voided'");

    // The blank and the small letter check that the status is compared by its key and not by its
    // exact text.
    close(' closed');
    const { closed_at } = row();
    assert.ok(closed_at && row().archive_due_at);
    assert.throws(() => cases.updateNotes(1, { conclusion: '<p><br></p>' }), /Reopen the case first\.$/);
    db.exec("UPDATE case_notes SET conclusion = ''"); // As old cases may have lost it.
    // The conclusion is gone, but "Closed" after " closed" is no change of state, so the
    // conditions for closing are not asked for again.
    close();
    assert.equal(row().closed_at, closed_at, 'a closed case is not closed again');
    close('Active');
    assert.deepEqual([row().closed_at, row().archive_due_at], [null, null]);
  });

  test('refuses what the case does not allow, and leaves everything as it was', () => {
    const stored = { vehicles_json: json([{ plate: 'A 1' }]), incident_end_at: '2026-01-02T10:00' };
    const viewOnly = 'Case is view-only. Change the status before editing People & Assets or Loss & Impact.';
    // Where a patch has two faults, the message shows which check comes first: the vehicles are
    // refused before the incident times. Those times are one minute apart, 10:01 for the start
    // against the stored end of 10:00.
    const rows: [given: Partial<CaseRow>, patch: object, refusal: string][] = [
      [{ status: 'Legal Hold' }, { lossImpact: null }, viewOnly],
      [{ status: 'In Review' }, { title: 'New', refs: {} }, viewOnly],
      [{}, { lossImpact: { damage: -50 } }, "An amount can't be negative."],
      [{}, { status: 'archived' }, 'Cases must be archived through the controlled archive workflow.'],
      [
        {},
        { removedVehicleIds: [] },
        'Vehicle removal requires the complete vehicle collection. Reload the case before saving.',
      ],
      [{}, { vehicles: null }, 'Vehicle details are invalid. Reload the case before saving.'],
      [
        {},
        { vehicles: [{ plate: 'B 2' }], incidentStartAt: '2026-01-02T10:01' },
        'Vehicle removal requires explicit identities and the current revision. Reload the case before saving.',
      ],
      [
        {},
        { orgs: [{ name: 'Bank' }], incidentStartAt: '2026-01-02T10:01' },
        'Incident end must be the same as or later than incident start.',
      ],
      [
        { vehicles_json: '{}' },
        { title: 'New' },
        'Stored vehicle details are invalid. Contact support before saving.',
      ],
    ];
    for (const [given, patch, message] of rows) {
      const { cases, row, audit, link, links } = openCase({ ...stored, ...given });
      // A link by place would get a new id as soon as a refused update had moved any links.
      link('a', 'vehicle', '1_0');
      const before = [row(), links()];
      assert.throws(() => cases.updateCase(1, patch), { message });
      // Compares the whole row, so a changed `updated_at` would fail here as well.
      assert.deepEqual([row(), links(), audit()], [...before, []], message);
    }
  });
});

describe('vehicles and organisations in a case update', () => {
  test('links and pins go over to the identity of a vehicle, and vanish with it', () => {
    const { db, cases, link, links, audit } = openCase({
      vehicles_json: json(['Old van', { plate: 'B 2', photoOriginalPath: '/p/b.jpg' }]),
    });
    // The types are mixed on purpose: "Vehicle" with a capital must be found, link b has a vehicle
    // at both ends, and the person in link c has the same id as a vehicle but must stay untouched.
    link('a', 'Vehicle', '1_1');
    link('b', 'vehicle', '1_0', 'vehicle', '1_1');
    link('c', 'person', '1_1');
    db.exec(`
      INSERT INTO case_map_items (case_id, workspace_id, item_type, linked_entity_type, linked_entity_id)
      VALUES (1, 'mapws-1', 'pin', 'vehicle', '1')`);

    const { vehicles = [], vehiclesRevision } =
      cases.getCaseBundle(1, { includeEntityPhotos: false })?.case ?? {};
    const [van, other] = vehicles.map((vehicle) => vehicle._qelEntityId);
    // The vehicles come back as they were shown. Reading has given them identities, which is no
    // change, so there is no audit row and the links keep their old ids.
    assert.deepEqual(cases.updateCase(1, { vehicles }).vehiclesRevision, vehiclesRevision);
    assert.deepEqual([links(), audit()], [{ a: '1_1', b: '1_0', c: '1_1' }, []]);
    // The new title makes this a real update, and now the links and the pin move to the
    // identities.
    cases.updateCase(1, { vehicles, title: 'Van' });
    assert.deepEqual(links(), { a: `1_${other}`, b: `1_${van}`, c: '1_1' });
    assert.equal(db.prepare('SELECT linked_entity_id FROM case_map_items').pluck().get(), other);

    const { droppedVehiclePhotos } = cases.updateCase(1, {
      vehicles: vehicles.slice(0, 1),
      expectedVehiclesRevision: vehiclesRevision,
      removedVehicleIds: [other],
    });
    assert.deepEqual(droppedVehiclePhotos, [{ filePath: '/p/b.jpg', entityKey: other }]);
    // Link a started at the removed vehicle and link b ended at it, so both are gone.
    assert.deepEqual(links(), { c: '1_1' });
    assert.deepEqual(audit().slice(1), ['Case vehicles updated: B 2']);
  });

  test('organisations keep their links wherever they move, and a stale page changes none', () => {
    const { cases, link, links, audit } = openCase({ orgs_json: json(['Bank', { name: 'Shop' }]) });
    link('bank', 'org', '1_0');
    link('shop', 'organization', '1_1');
    const seen = cases.getCaseBundle(1)?.case;
    const [bank, shop] = seen?.orgs ?? [];
    // Swaps the two. A link that went by place would now point at the wrong organisation.
    const { orgs = [] } = cases.updateCase(1, {
      orgs: [shop, bank],
      expectedOrgsRevision: seen?.orgsRevision,
    });
    const [shopId, bankId] = orgs.map((org) => (org as { _qelEntityId: string })._qelEntityId);
    assert.deepEqual(links(), { bank: `1_${bankId}`, shop: `1_${shopId}` });

    assert.throws(() => cases.updateCase(1, { orgs: [], expectedOrgsRevision: seen?.orgsRevision }), {
      message: 'Organisation details changed. Reload the case before saving.',
    });
    // Sends no revision, so nothing is compared and the shorter list is taken. Shop goes, and its
    // link with it.
    cases.updateCase(1, { orgs: orgs.slice(1) });
    assert.deepEqual(links(), { bank: `1_${bankId}` });
    assert.deepEqual(audit(), ['Case organisations updated: Shop, Bank', 'Case organisations updated: Shop']);
  });
});

// The name "Bank" fits two entries, so the change says by place which one it means. The link of
// the other Bank must survive in both rounds, and the log adds a number to tell the two apart.
test('of two equal organisations of an old case, the one that is meant is changed or goes', () => {
  for (const [change, left] of [
    [
      { update: '0', changes: { phone: '5' } },
      { bank: '1_organization-0', other: '1_organization-1' },
    ],
    [{ remove: '0' }, { other: '1_organization-1' }],
  ] as const) {
    const { cases, link, links, audit } = openCase({ orgs_json: json(['Bank', 'Bank', 'Club']) });
    link('bank', 'org', '1_0');
    link('other', 'org', '1_1');
    cases.updateCase(1, { orgs: { ...change, expected: { name: 'Bank' } } });
    assert.deepEqual(links(), left);
    assert.match(audit().join(), /^Case organisations updated: Bank \(no\. \d+\)$/);
  }
});

test('notes are saved one by one, also on hold, and never copied into the audit log', () => {
  const { db, cases } = openCase({ status: 'Legal Hold' });
  cases.updateNotes(1, { intake: 'a', investigation: 'b', actor: 'Ana' });
  // The null for the intake leaves the stored "a" as it is.
  cases.updateNotes(1, { ...conclusion, intake: null });
  cases.addManualAnnotation(1, 'Seen', '');
  assert.deepEqual(cases.getCaseBundle(1)?.notes, { intake: 'a', investigation: 'b', ...conclusion });
  // Markup without any text, as an empty editor may leave it. It counts as clearing the note.
  const empty = '<div>&nbsp;<br></div>';
  cases.updateNotes(1, { intake: empty, investigation: '<p>c</p>', actor: 'Ana' });
  // The intake was empty before, so this is logged as updated and not as cleared once more.
  cases.updateNotes(1, { intake: '', actor: 'Ana' });
  assert.deepEqual(db.prepare('SELECT level, category, actor, message, meta_json FROM logs').raw().all(), [
    ['Audit', 'Case', 'Ana', 'Case notes updated (intake, investigation)', '["intake","investigation"]'],
    ['Audit', 'Case', 'System', 'Case notes updated (conclusion, intake)', '["conclusion","intake"]'],
    ['Info', 'Manual', 'User', 'Seen', null],
    [
      ...['Audit', 'Case', 'Ana'],
      ...['Case notes updated (investigation), cleared (intake)', '["intake","investigation"]'],
    ],
    ['Audit', 'Case', 'Ana', 'Case notes updated (intake)', '["intake"]'],
  ]);
});
