import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MapPlanRevision } from '../cases/map-records.ts';
import { isAlignedOnMap, planAtZoom, planOnScreen, shownPlanOf } from './building-plan.ts';
import { createMapFrame } from './map-frame.ts';

const PLAN = {
  centerLat: 0,
  centerLng: 179.999,
  edgeLat: 0,
  edgeLng: -179.999,
  sourceWidthPx: 400,
  sourceHeightPx: 300,
  minZoom: 12,
  maxZoom: 17,
} as MapPlanRevision;

test('a plan keeps its proportions, also across the antimeridian', () => {
  const frame = createMapFrame({ lat: 0, lng: 180, zoom: 15 }, { width: 1000, height: 500 });
  const { centre, width, height, turn } = planOnScreen(PLAN, frame);
  const half = (0.002 / 360) * 256 * 2 ** 15;
  assert.deepEqual(
    [centre.x, centre.y, width, height, turn].map(Math.round),
    [500 - half / 2, 250, 2 * half, 1.5 * half, 0].map(Math.round),
  );
});

test('a plan lies where somebody has moved it over a map, and an imported one nowhere', () => {
  const revision = (
    viewMode: string,
    centerLat: number,
    alignedOnMap: boolean | null = null,
  ): MapPlanRevision => ({
    ...PLAN,
    planId: 'flat',
    viewMode,
    centerLat,
    alignedOnMap,
  });
  const cases: [
    what: string,
    revisions: MapPlanRevision[],
    isAligned: boolean,
    lockedWithoutMap?: boolean,
  ][] = [
    ['aligned, also without a map now', [revision('interior', 1, true)], true, true],
    ['moved without a map', [revision('geographic', 0, false), revision('interior', 1, false)], false],
    ['as imported, before this was recorded', [revision('geographic', 0), revision('interior', 0)], false],
    ['moved then', [revision('geographic', 0), revision('interior', 1)], true],
    ['moved then, without a map', [revision('geographic', 0), revision('interior', 1)], false, true],
    ['moved then, but never over the map', [revision('interior', 0), revision('interior', 1)], false],
  ];
  for (const [what, planRevisions, isAligned, lockedWithoutMap = false] of cases) {
    const plan = planRevisions.at(-1) as MapPlanRevision;
    assert.equal(isAlignedOnMap(plan, { planRevisions, lockedWithoutMap }), isAligned, what);
  }
});

test('a plan is drawn while it is switched on, from its lowest to its highest zoom', () => {
  const isDrawn = (zoom: number, planViewEnabled = true) =>
    planAtZoom(shownPlanOf({ activePlan: PLAN, planViewEnabled }), zoom) === PLAN;
  assert.deepEqual(
    [11.9, 12, 17, 17.1].map((zoom) => isDrawn(zoom)),
    [false, true, true, false],
  );
  assert.equal(isDrawn(15, false), false);
});
