/*
 * Checks building plans from three sides: the limits of a placement, the effect of an aligned plan
 * on the items that lie on it, and the refusal of contradictory records. The first test calls
 * readMapPlanPlacement alone, while the others publish plans through the repositories on a test
 * database. They share one valid placement and one source, and vary them by spreading changes over
 * them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import { readMapPlanPlacement } from './map-plan-row.ts';

/**
 * The longitudes and the opacity sit exactly on their limits, so this also shows that limits are
 * included. Both latitudes are equal, which leaves the longitudes alone to keep the edge apart
 * from the center.
 */
const PLACEMENT = {
  name: ' Roof ',
  centerLat: 85.05112878,
  centerLng: -180,
  edgeLat: 85.05112878,
  edgeLng: 180,
  opacity: 0.05,
  minZoom: 2,
  maxZoom: 19,
  viewMode: 'Interior',
};
/**
 * No picture is written at this path, as the tests work on the records alone.
 */
const SOURCE = {
  sourceOriginalName: 'roof.png',
  sourceRelativePath: 'map-plans/case-1/p/roof.png',
  sourceSha256: 'a'.repeat(64),
  sourceSizeBytes: 9,
  sourceMime: 'image/png',
  sourceWidthPx: 4,
  sourceHeightPx: 3,
};

test('a plan lies on the map within its limits', () => {
  const { name, viewMode } = readMapPlanPlacement(PLACEMENT);
  assert.deepEqual([name, viewMode], ['Roof', 'interior']);
  // Each change breaks one rule. An edge longitude of -180 makes the edge equal to the center,
  // because the latitudes are equal already.
  const refused: readonly (readonly [change: object, message: string])[] = [
    [{ centerLat: 85.06 }, 'Building plan center latitude is invalid'],
    [{ edgeLng: '180' }, 'Building plan edge longitude is invalid'],
    [{ edgeLng: -180 }, 'Building plan edge must differ from its center'],
    [{ opacity: 1.01 }, 'Building plan opacity is invalid'],
    [{ minZoom: 15, maxZoom: 12 }, 'Building plan zoom range is invalid'],
    [{ maxZoom: 20 }, 'Building plan maximum zoom is invalid'],
    [{ viewMode: '' }, 'Building plan view mode is required'],
    [{ name: ' ' }, 'Building plan name is required'],
  ];
  for (const [change, message] of refused) {
    assert.throws(() => readMapPlanPlacement({ ...PLACEMENT, ...change }), { message });
  }
});

test('what lies on a plan has a place on the map as soon as the plan has one', () => {
  const { db, unit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const [lat, lng] = [52.52, 13.4];
  // The plan below reaches 0.001 degrees of longitude from its center, about 68 m at this
  // latitude. Wall ends some 11 m from the center and lies on the plan. Street and the far end of
  // 'Way out' are over a kilometre away, so an arrow with just one end on the plan is covered too.
  const items = {
    Sofa: { lat, lng },
    'Sofa on a map': { lat, lng, drawnOnMap: true },
    'Sofa of an earlier version': { lat, lng, drawnOnMap: null },
    Wall: { type: 'arrow', lat, lng, lat2: lat + 0.0001, lng2: lng },
    'Way out': { type: 'arrow', lat, lng, lat2: lat + 0.01, lng2: lng },
    Street: { lat: lat + 0.01, lng },
  };
  // The item is spread last, so its own drawnOnMap, even null, replaces the false.
  for (const [label, item] of Object.entries(items)) {
    maps.addMapItem(caseId, { label, drawnOnMap: false, ...item }, 'Ana');
  }
  // The plan id stays 'p', so the second call adds a revision to the same plan.
  const publish = (change: object) => {
    const place = { centerLat: lat, centerLng: lng, edgeLat: lat, edgeLng: lng + 0.001 };
    const placement = readMapPlanPlacement({ ...PLACEMENT, ...place, ...change });
    return maps.publishMapPlanRevision(caseId, { planId: 'p', placement, source: SOURCE, actor: 'Ana' });
  };
  const placed = () => maps.listMapItems(caseId).flatMap((one) => (one.drawnOnMap ? one.label : []));
  const first = publish({ alignedOnMap: false });
  // A plan that isn't aligned gives nothing a place; the one item listed was drawn on the map from
  // the start.
  assert.deepEqual(placed(), ['Sofa on a map']);
  const second = publish({ alignedOnMap: true });
  // The sofa with null isn't listed: only items known to be drawn off the map are given a place.
  assert.deepEqual(placed(), ['Sofa', 'Sofa on a map', 'Wall']);
  const meta = db.prepare('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get();
  // Counts the items that changed, Sofa and Wall, and not the one that was on the map before.
  assert.equal(JSON.parse(String(meta)).itemsPlacedOnMap, 2);

  // Lamp is added while the unaligned revision is active, so it can only get its place when the
  // aligned one is activated again, without a new publication.
  maps.activateMapPlanRevision(caseId, first.id, { actor: 'Ana' });
  maps.addMapItem(caseId, { label: 'Lamp', lat, lng, drawnOnMap: false }, 'Ana');
  maps.activateMapPlanRevision(caseId, second.id, { actor: 'Ana' });
  assert.ok(placed().includes('Lamp'));
});

test('a map with contradictory plan records is refused, not shown without its plan', () => {
  const { db, unit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const placement = readMapPlanPlacement(PLACEMENT);
  const first = maps.publishMapPlanRevision(caseId, { planId: 'p', placement, source: SOURCE, actor: 'Ana' });
  // The triggers are dropped so that none of them can stop the direct updates below.
  const triggers = db
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'trigger' AND name LIKE 'qel_map_%'")
    .pluck();
  for (const name of triggers.all()) db.exec(`DROP TRIGGER ${name}`);

  // The changes build on each other and are never undone. The active revision is still 'x' when
  // the path is damaged, so the path error must be raised before that one. The last change mends
  // the path, which lets the history error show: revision 2 has no predecessor.
  const changes: readonly (readonly [sql: string, message: string])[] = [
    [
      'UPDATE case_map_workspace_state SET active_plan_revision_id = NULL',
      'Building plan view is enabled without an active revision',
    ],
    [
      `PRAGMA foreign_keys = OFF; UPDATE case_map_workspace_state SET active_plan_revision_id = 'x'`,
      'Active building plan revision does not belong to this Incident Map workspace',
    ],
    [
      "UPDATE case_map_plan_revisions SET source_relative_path = 'map-plans/../../x.png'",
      'Building plan source relative path must remain inside managed storage',
    ],
    [
      "UPDATE case_map_plan_revisions SET revision_number = 2, source_relative_path = 'x.png'",
      'Building plan revision history is not valid for this Incident Map workspace',
    ],
  ];
  // Shows that the records can be read before they are damaged, so the errors below come from the
  // changes.
  assert.equal(maps.getMapState(caseId).activePlan?.id, first.id);
  for (const [sql, message] of changes) {
    // The map state and the case bundle must both fail with the same message, so neither way of
    // reading hides the damage.
    db.exec(sql);
    assert.throws(() => maps.getMapState(caseId), { message });
    assert.throws(() => maps.getCaseBundle(caseId), { message });
  }
});
