/*
 * Checks the camera's choice of view and limits, and the choice of the map that plays, without a
 * page or a canvas. Scenes and clips are cast from partial objects that hold just the fields these
 * cases need.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { IncidentMapScene } from '../../../src/shared/maps/incident-map-scene.ts';
import { createMapFrame } from '../../../src/shared/maps/map-frame.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { isInteriorScene, wholeSceneView, zoomLimits } from './camera.ts';
import { findMapClip } from './playing-clip.ts';

const PANE = { width: 270, height: 150 };
const lockedView = { lat: 49.28, lng: -123.12, zoom: 16, width: 1000, height: 500 };
const items = [
  { type: 'path', pathPoints: [lockedView, { lat: 49.285, lng: -123.1 }] },
] as unknown as IncidentMapScene['items'];

test('a small pane shows all items, and no larger than they were locked', () => {
  const frame = createMapFrame(wholeSceneView({ items, lockedView, buildingPlan: null }, PANE), PANE);
  for (const point of items[0]?.pathPoints ?? []) {
    const { x, y } = frame.toScreen(point);
    assert.ok(x > 0 && x < PANE.width && y > 0 && y < PANE.height);
  }
  // A pane this large has room for a closer view, yet the zoom stops at the 16 of the locked view.
  const large = { width: 4000, height: 4000 };
  assert.equal(wholeSceneView({ items, lockedView, buildingPlan: null }, large).zoom, 16);
});

test('a building plan that was locked alone is seen as a whole, and within its own limits', () => {
  const plan = { viewMode: 'interior', minZoom: 15, maxZoom: 18 } as IncidentMapScene['buildingPlan'];
  const scene = { items, lockedView, buildingPlan: plan };
  const { zoom } = wholeSceneView(scene, PANE);
  // Each zoom level doubles the scale. For 1000 locked pixels to fit into 270, the zoom must be
  // about 14.1 or less; the 1 allows for rounding.
  assert.ok(2 ** (16 - zoom) * PANE.width >= lockedView.width - 1);
  // The lower limit is thus the zoom of the whole view, below the plan's own minimum of 15.
  assert.deepEqual(zoomLimits(scene, PANE), { min: zoom, max: 18 });
  // From so far away, the plan wasn't drawn, and the map was.
  assert.equal(isInteriorScene({ ...scene, lockedView: { ...lockedView, zoom: 12 } }), false);
});

test('one map plays at a time, and a pinned one stays while none does', () => {
  const clip = (id: number, second: number | null, isPinned = false) => {
    const clipStartAt = second === null ? null : `2026-03-04T10:00:${second}.000Z`;
    return { id, clipStartAt, durationMs: 10_000, isPinned } as ReconMapClip;
  };
  const clips = [clip(1, null, true), clip(2, 10), clip(3, 20), clip(4, 40, true)];
  // A clip's end doesn't belong to it: at 20 the second has ended and the third plays. At 30 and
  // 55 none plays, so the pinned fourth shows. The first is pinned too, but has no place in time.
  const shownAt = (second: number) => findMapClip(clips, Date.parse(`2026-03-04T10:00:${second}.000Z`))?.id;
  assert.deepEqual([10, 19, 20, 30, 55].map(shownAt), [2, 2, 3, 4, 4]);
  assert.equal(findMapClip(clips.slice(0, 3), 0), undefined);
});
