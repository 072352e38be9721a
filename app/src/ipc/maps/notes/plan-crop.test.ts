/*
 * Checks where the crop around an interior plan ends, near the captions in the picture's corners
 * and near names that stick out of the plan. Plans and items are set in screen pixels and turned
 * into map coordinates by a frame of the same view, so the expected sides can be read as pixels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NewMapItem } from '../../../shared/cases/map-records.ts';
import { captureGeometry, type ShownPlan } from '../../../shared/maps/incident-map-scene.ts';
import { createMapFrame } from '../../../shared/maps/map-frame.ts';
import { asMapItem } from '../../../shared/maps/map-items.ts';
import { getInteriorPlanCropLayout } from './plan-crop.ts';

const VIEW = { lat: 0, lng: 0, zoom: 15, width: 1800, height: 900 };
const { toMap } = createMapFrame(VIEW, VIEW);

test('a crop shows a caption whole or not at all, and has room for every name', () => {
  const geometry = { ...captureGeometry(VIEW), view: VIEW };
  /** A square plan, given by its middle and the half of its width. Returns the crop's sides. */
  const cropOf = (x: number, y: number, half: number, item?: NewMapItem) => {
    const [centre, edge] = [toMap({ x, y }), toMap({ x: x + half, y })];
    const plan = {
      ...{ centerLat: centre.lat, centerLng: centre.lng, edgeLat: edge.lat, edgeLng: edge.lng },
      ...{ sourceWidthPx: 100, sourceHeightPx: 100, minZoom: 2, maxZoom: 19, viewMode: 'interior' },
    } as ShownPlan;
    const crop = getInteriorPlanCropLayout(item ? [asMapItem(item)] : [], plan, geometry);
    return crop && [crop.x, crop.y, crop.x + crop.width, crop.y + crop.height].map(Math.round);
  };
  // The caption covers 480 by 130 pixels at the top left. With half 410 the plan starts at x 490
  // and misses it; with 430 it starts at (470, 20), so the crop grows to (0, 0). A pin at y 640
  // needs 140 below, hence 780; a labelled path at 245 needs 26 above, hence 219.
  const cases: [what: string, crop: unknown, expected: number[]][] = [
    ['clear of both captions', cropOf(900, 450, 300), [600, 150, 1200, 750]],
    ['beside the caption', cropOf(900, 450, 410), [490, 40, 1310, 860]],
    ['through the caption', cropOf(900, 450, 430), [0, 0, 1330, 880]],
    ['through the credits', cropOf(1500, 600, 280), [1220, 320, 1800, 900]],
    ['a name below its icon', cropOf(900, 450, 200, toMap({ x: 900, y: 640 })), [700, 250, 1100, 780]],
    [
      'the name of a path',
      cropOf(900, 450, 200, { type: 'path', label: 'Way in', pathPoints: [toMap({ x: 900, y: 245 })] }),
      [700, 219, 1100, 650],
    ],
  ];
  for (const [what, crop, expected] of cases) assert.deepEqual(crop, expected, what);
});
