import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import { readMapPlanPlacement } from './map-plan-row.ts';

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

test('a map with contradictory plan records is refused, not shown without its plan', () => {
  const { db, unit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const placement = readMapPlanPlacement(PLACEMENT);
  const first = maps.publishMapPlanRevision(caseId, { planId: 'p', placement, source: SOURCE, actor: 'Ana' });
  const triggers = db
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'trigger' AND name LIKE 'qel_map_%'")
    .pluck();
  for (const name of triggers.all()) db.exec(`DROP TRIGGER ${name}`);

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
  assert.equal(maps.getMapState(caseId).activePlan?.id, first.id);
  for (const [sql, message] of changes) {
    db.exec(sql);
    assert.throws(() => maps.getMapState(caseId), { message });
    assert.throws(() => maps.getCaseBundle(caseId), { message });
  }
});
