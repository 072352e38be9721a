/*
 * Checks where a building plan lies on the screen, at which zoom it fits, when it is drawn, and
 * when its place counts as a place on the map. The first two questions go through a real map
 * frame, so projection and plan are tested together. For the last one, lists of revisions play
 * through what a user may have done since the import, and the newest revision is the plan that is
 * asked about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MapPlanRevision } from '../cases/map-records.ts';
import { fittingZoomOf, isAlignedOnMap, planAtZoom, planOnScreen, shownPlanOf } from './building-plan.ts';
import { MAP_DEFAULT_VIEW } from './fitted-view.ts';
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
  // The edge lies 0.002 degrees east of the centre, across the antimeridian: about 46.6 pixels at
  // zoom 15, enough that the smallest half of 24 doesn't apply. The view's centre at 180 is midway
  // between the two, hence `500 - half / 2`. The height is 300 / 400 of the width, so 1.5 halves.
  const half = (0.002 / 360) * 256 * 2 ** 15;
  assert.deepEqual(
    [centre.x, centre.y, width, height, turn].map(Math.round),
    [500 - half / 2, 250, 2 * half, 1.5 * half, 0].map(Math.round),
  );
});

test('a plan fits as it is turned, however far the map is zoomed out', () => {
  const upright = { ...PLAN, centerLng: 0, edgeLng: 0.001 };
  const onItsSide = { ...PLAN, centerLng: 0, edgeLng: 0, edgeLat: 0.001 };
  // The plan is 4 to 3. Upright in 1000 by 300, its height is the limit, and 300 high means 400
  // wide. On its side, its width runs down the screen: 300 fit there, while in 150 by 500 its
  // height has to fit across 150, which makes it 200 wide.
  const cases: [plan: MapPlanRevision, width: number, height: number, widthOnScreen: number][] = [
    [upright, 1000, 300, 400],
    [upright, 200, 500, 200],
    [onItsSide, 1000, 300, 300],
    [onItsSide, 150, 500, 200],
  ];
  for (const [plan, width, height, widthOnScreen] of cases) {
    const zoom = fittingZoomOf(plan, { width, height, upright: null });
    const frame = createMapFrame({ lat: 0, lng: 0, zoom }, { width, height });
    assert.equal(Math.round(planOnScreen(plan, frame).width), widthOnScreen);
  }
});

test('a plan lies where somebody has moved it over a map, and an imported one nowhere', () => {
  // `PLAN` has no revision number or predecessor. Comparing the missing numbers is false, so no
  // revision is left out as later, and without a null predecessor none counts as the start of a
  // map that nobody has moved. A null `alignedOnMap` leaves the answer to the history of
  // revisions.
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

test('on a map that nobody has moved, a plan is aligned once it was moved and saved as an overlay', () => {
  const { lat, lng } = MAP_DEFAULT_VIEW;
  // 0.001 degrees of latitude are about 111 m: too far to be the very place where maps open, yet
  // within the 2000 m around it. Berlin has to lie beyond these.
  const [BERLIN, BESIDE] = [52.52, lat + 0.001];
  const from = (imported: number, ...changes: readonly Partial<MapPlanRevision>[]) => {
    const place = { centerLat: imported, centerLng: lng, edgeLat: imported, edgeLng: lng + 0.001 };
    const first = { ...PLAN, ...place, planId: 'flat', viewMode: 'geographic', alignedOnMap: false };
    const revisions = [{ ...first, revisionNumber: 1, predecessorId: null as string | null }];
    // Each revision builds on the one before, so changes add up: a plan that is moved and then
    // shown alone keeps its new centre. Only the first has a null predecessor and isn't aligned.
    for (const change of changes) {
      const before = revisions.at(-1) as (typeof revisions)[number];
      const next = { alignedOnMap: true, predecessorId: 'before', revisionNumber: before.revisionNumber + 1 };
      revisions.push({ ...before, ...next, ...(change as object) });
    }
    return revisions;
  };
  const sized = { edgeLng: lng + 0.002 };
  const moved = { ...sized, centerLat: BESIDE };
  const interior = { viewMode: 'interior' } as const;
  const wrongImage = { ...from(lat)[0], planId: 'wrong' } as MapPlanRevision;
  // A plan that came in where maps open needs a geographic revision with another centre; a new
  // edge only sizes it. A wrong image that opened the map there puts a plan imported nearby under
  // the same rule, though it is another plan. Once the plan lies in Berlin, the rule no longer
  // applies, and being saved as aligned is enough.
  const cases: [
    what: string,
    isAligned: boolean,
    revisions: MapPlanRevision[],
    others?: MapPlanRevision[],
  ][] = [
    ['only sized', false, from(lat, sized)],
    ['a flat', false, from(lat, { ...moved, ...interior })],
    ['a flat, after a wrong image', false, from(BESIDE, { ...sized, ...interior }), [wrongImage]],
    ['a building', true, from(lat, moved)],
    ['a building, then shown alone', true, from(lat, moved, interior)],
    ['brought elsewhere', true, from(lat, { ...moved, ...interior, centerLat: BERLIN })],
    ['sized where its building was found', true, from(BERLIN, { ...sized, ...interior })],
    ['sized where it was found nearby', true, from(BESIDE, sized)],
    ['where a wrong image had lain elsewhere', true, from(BERLIN, sized), [wrongImage]],
  ];
  for (const [what, isAligned, revisions, others = []] of cases) {
    const mapState = { planRevisions: [...others, ...revisions], lockedWithoutMap: null };
    assert.equal(isAlignedOnMap(revisions.at(-1) as MapPlanRevision, mapState), isAligned, what);
  }
});

test('a plan is drawn while it is switched on, from its lowest to its highest zoom', () => {
  // Both ends of the zoom range are included. When switched off, the plan is already null before
  // its zoom is looked at.
  const isDrawn = (zoom: number, planViewEnabled = true) =>
    planAtZoom(shownPlanOf({ activePlan: PLAN, planViewEnabled }), zoom) === PLAN;
  assert.deepEqual(
    [11.9, 12, 17, 17.1].map((zoom) => isDrawn(zoom)),
    [false, true, true, false],
  );
  assert.equal(isDrawn(15, false), false);
});
