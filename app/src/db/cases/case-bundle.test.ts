/*
 * Checks what a case bundle holds, and what it refuses, against a real test database. Rows are
 * written with plain SQL, past the repositories, so that the tests can store broken JSON and
 * invalid map items and see how reading copes with them. The tests get their case 1 and its two
 * map workspaces from `openCase`.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import type { CaseRow } from './case-statements.ts';

function openCase(given: Partial<CaseRow> = {}) {
  const { db, unit } = openTestDatabase(given);
  // The workspace numbered 2 goes in before the one numbered 1, so taking the first inserted row
  // as the default would give Roof instead of Yard.
  db.exec(`
    INSERT INTO case_map_workspaces VALUES
      ('second', 1, 'Roof', 2, 'Ana', '', ''), ('first', 1, 'Yard', 1, 'Ana', '', '')`);
  return { db, cases: createRepositories(unit) };
}

test('a case opens with everything that belongs to it', () => {
  const { db, cases } = openCase({
    status: 'Archived',
    archived: 1,
    loss_impact_json: '{"damage":5}',
    vehicles_json: '["Old van",{"plate":"A","photo":"data:x"},{"photoOriginalPath":"/p.jpg"}]',
    orgs_json: '["Bank"]',
  });
  // Holds several traps: two revisions of one statement, a path point with a surplus `x`, flags
  // that are not valid JSON, and two intake entries for the same item.
  db.exec(`
    INSERT INTO case_assets (case_id, value) VALUES (1, 0.1), (1, 0.2);
    INSERT INTO case_places (id, case_id) VALUES (4, 1);
    INSERT INTO case_map_items (case_id, workspace_id, item_type, place_id) VALUES (1, 'first', 'pin', 4);
    INSERT INTO case_map_items (case_id, workspace_id, item_type, path_points_json)
      VALUES (1, 'second', 'path', '[{"lat":1,"lng":2,"x":0},{"lat":3,"lng":4}]');
    INSERT INTO case_statements (case_id, statement_number, revision_number, recorded_at, created_by, created_at, updated_at)
      VALUES (1, 1, 1, '', '', '', ''), (1, 1, 2, '', '', '', '');
    INSERT INTO evidence (id, case_id, item_type, flags_json) VALUES (1, 1, 'physical', '["key"]'), (2, 1, 'file', '{');
    INSERT INTO logs (ts, level, category, case_id, message, meta_json) VALUES
      ('', 'Audit', 'Custody', 1, 'Physical evidence item added: Knife', '{"evidenceId":1,"condition":"Rusty"}'),
      ('', 'Audit', 'Custody', 1, 'Physical evidence item added: Knife', '{"evidenceId":1,"condition":"New"}');`);

  const bundle = cases.getCaseBundle(1, { includeEntityPhotos: false });
  // Both revisions share statement number 1, so they count once. The asset sum is rounded: 0.1 +
  // 0.2 would otherwise be 0.30000000000000004.
  assert.deepEqual(
    [bundle?.case.status, bundle?.case.archived, bundle?.case.statementCount, bundle?.case.lossImpact],
    ['Archived', true, 1, { damage: 5, assetCalc: 0.3 }],
  );
  // The entity ids are taken out before the comparison. A plain string becomes an object with a
  // name, and `hasPhoto` is true for an embedded photo as well as for a mere path.
  const vehicles = bundle?.case.vehicles.map(({ _qelEntityId, ...vehicle }) => vehicle);
  assert.deepEqual(vehicles, [
    { name: 'Old van', hasPhoto: false },
    { plate: 'A', hasPhoto: true },
    { photoOriginalPath: '/p.jpg', hasPhoto: true },
  ]);
  assert.deepEqual(bundle?.case.orgs, [{ name: 'Bank' }]);
  // Unreadable flags become an empty list instead of failing the case. Of the two intake entries,
  // the one inserted first gives the condition.
  assert.deepEqual(
    bundle?.evidence.map(({ id, flags, conditionAtIntake }) => [id, flags, conditionAtIntake]),
    [
      [2, [], null],
      [1, ['key'], 'Rusty'],
    ],
  );
  assert.deepEqual([bundle?.mapWorkspace.name, bundle?.mapWorkspaces.length], ['Yard', 2]);
  // Only the pin of the default workspace is listed, and its numeric `place_id` 4 arrives as the
  // string "4".
  assert.deepEqual(
    bundle?.mapItems.map(({ linkedEntityType, linkedEntityId }) => [linkedEntityType, linkedEntityId]),
    [['place', '4']],
  );
  assert.deepEqual(cases.getCaseBundle(1, { mapWorkspaceId: 'second' })?.mapItems[0]?.pathPoints, [
    { lat: 1, lng: 2 },
    { lat: 3, lng: 4 },
  ]);
  // Without the option, the embedded photo itself is included.
  assert.equal(cases.getCaseBundle(1)?.case.vehicles[1]?.photo, 'data:x');
});

test('a case shows its purge date, unless one of its files is on Legal Hold', () => {
  const { db, cases } = openCase({ status: 'Archived', archived: 1, purge_due_at: '2026-05-31' });
  const rows = [
    [null, '2026-05-31'],
    ['["Key"]', '2026-05-31'],
    ['["Key","Legal Hold"]', ''],
  ];
  // The items add up: by the third pass the case has three, and the single one on hold is enough
  // to blank the date.
  for (const [flags, expected] of rows) {
    db.prepare('INSERT INTO evidence (case_id, flags_json) VALUES (1, ?)').run(flags);
    assert.equal(cases.getCaseBundle(1)?.case.purgeDueAt, expected, `${flags}`);
  }
});

test('a case shows the audit rows of a month, or of the one before a day', (t) => {
  t.after(() => mock.timers.reset());
  // Node refuses to enable mock timers twice, so a mock that is already active must go first.
  mock.timers.reset();
  mock.timers.enable({ apis: ['Date'], now: new Date('2026-05-31T12:00:00.000Z') });
  const { db, cases } = openCase();
  const log = db.prepare("INSERT INTO logs (ts, level, category, case_id) VALUES (?, 'Info', 'Case', 1)");
  // At the fixed time, the window starts exactly at 2026-05-01T12:00. The first row is one
  // millisecond too early, the second lies on the start and the third on the end.
  for (const ts of ['2026-05-01T11:59:59.999Z', '2026-05-01T12:00:00.000Z', '2026-05-31T12:00:00.000Z']) {
    log.run(ts);
  }
  const rows = (options: object) => cases.getCaseBundle(1, options)?.logs.map(({ id }) => id);
  // Newest first, with both ends included. The limit then keeps the newest row, and an earlier
  // `endIso` moves the whole window back, which drops row 3 and lets row 1 in.
  assert.deepEqual(rows({}), [3, 2]);
  assert.deepEqual(rows({ limit: 1 }), [3]);
  assert.deepEqual(rows({ endIso: '2026-05-30T00:00:00.000Z' }), [2, 1]);
});

// A missing case gives null from `getCaseBundle` but an error from `listMapWorkspaces`. A foreign
// workspace or an invalid map item throws as well.
test('what is not there or not readable is told apart', () => {
  const { db, cases } = openCase();
  assert.equal(cases.getCaseBundle(2), null);
  assert.throws(() => cases.getCaseBundle(1, { mapWorkspaceId: 'third' }), {
    message: 'Incident Map workspace does not belong to this case',
  });
  assert.throws(() => cases.listMapWorkspaces(2), { message: 'Case not found' });
  // The fixed id makes each pass replace the item before it, so an earlier fault can't cause the
  // next message. The start point stays at 1, 1.
  const draw = db.prepare(`
    INSERT OR REPLACE INTO case_map_items
      (id, case_id, workspace_id, item_type, path_points_json, lat, lng, lat2, lng2, fov_angle_deg)
    VALUES (1, 1, 'first', ?, ?, 1, 1, ?, 1, ?)`);
  // With `lat2` 1 the centerline ends on its own apex. Latitude 86 is refused although it is below
  // 90, and 181 is just over the widest aperture.
  const rows: [type: string, points: string | null, lat2: number, angle: number | null, refusal: string][] = [
    ['path', '[', 2, null, 'Map path points are invalid'],
    ['path', '[{"lat":1,"lng":1}]', 2, null, 'Map paths require 2 to 200 points'],
    ['path', '[{"lat":86,"lng":1},{"lat":1,"lng":1}]', 2, null, 'Map path contains invalid coordinates'],
    ['pin', null, 2, 90, 'Only field of view map items can store an aperture'],
    ['fov', null, 1, 90, 'Field of view centerline coordinates must differ from the apex'],
    ['fov', null, 86, 90, 'Field of view requires valid apex and centerline coordinates'],
    ['fov', null, 2, null, 'Field of view aperture is required'],
    ['fov', null, 2, 181, 'Field of view aperture must be between 5 and 180 degrees'],
  ];
  for (const [type, points, lat2, angle, message] of rows) {
    draw.run(type, points, lat2, angle);
    // The database accepts these rows, so the refusal comes from reading: one bad item fails the
    // whole bundle.
    assert.throws(() => cases.getCaseBundle(1), { message });
  }
});
