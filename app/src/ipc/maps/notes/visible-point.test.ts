/*
 * Checks the choice of a visible point for each kind of item, and the placing of the close-up
 * around such a point. Items are described by pixels in a picture of 1800 by 900, converted to map
 * coordinates through one shared frame, and the points found come back in pixels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NewMapItem } from '../../../shared/cases/map-records.ts';
import { createMapFrame } from '../../../shared/maps/map-frame.ts';
import { asMapItem } from '../../../shared/maps/map-items.ts';
import type { MapScene } from '../../../shared/maps/map-scene.ts';
import { getIncidentMapCloseupLayout } from './close-ups.ts';
import { visibleMapItemPoint } from './visible-point.ts';

const REGION = { width: 1800, height: 900 };
const frame = createMapFrame({ lat: 0, lng: 0, zoom: 15 }, REGION);
const scene: MapScene = {
  frame,
  items: [],
  markerView: 'geographic',
  positions: new Map(),
  selectedId: null,
};

type Place = readonly [x: number, y: number];
const at = ([x, y]: Place) => frame.toMap({ x, y });

function find(type: string, [first, ...others]: readonly Place[], more: object = {}) {
  // Only the second place becomes the item's end, while a path takes all of them as its points.
  // With a single place, ends is undefined and its spread adds nothing.
  const second = others[0] && at(others[0]);
  const pathPoints = [first as Place, ...others].map(at);
  const ends = second && { lat2: second.lat, lng2: second.lng };
  const item = asMapItem({ type, ...at(first as Place), ...ends, pathPoints, ...more } as NewMapItem);
  const found = visibleMapItemPoint(item, scene, REGION);
  // Rounding hides the small errors of the way to the map and back. Null and 'unproven' pass
  // through unchanged.
  return found && found !== 'unproven' ? [Math.round(found.x), Math.round(found.y)] : found;
}

/** The radius in metres of a circle of this many pixels. */
const metres = (pixels: number) => ({ radiusM: (pixels * 156_543.033_92) / 2 ** 15 });

test('a close-up shows a place at which its item was certainly drawn', () => {
  // The two paths differ by one pixel. A stroke of 5 reaches 2.5 beyond its middle, so a first
  // stretch ending at -3 misses the picture and the next one, clipped to 0 to 500, gives 250.
  // Ending at -2 it touches the edge, and that 'unproven' is returned before the next stretch is
  // tried. The small circle's row needs circleOnScreen to give a radius from 7 to just below 9,
  // although one pixel was asked for.
  const rows: readonly (readonly [what: string, found: unknown, expected: unknown])[] = [
    ['a whole icon', find('pin', [[100, 100]], { iconKey: 'theft' }), [100, 100]],
    ['an icon whose foot is on its place', find('pin', [[100, 100]], { iconKey: 'incident' }), [100, 81]],
    ['an icon cut by the edge', find('pin', [[100, 10]], { iconKey: 'theft' }), 'unproven'],
    ['an icon outside', find('pin', [[100, -50]], { iconKey: 'theft' }), null],
    ['a circle around everything', find('circle', [[300, 200]], metres(3000)), [900, 450]],
    ['a circle that reaches in', find('circle', [[1810, 450]], metres(15)), [1800, 450]],
    ["a small circle's outline", find('circle', [[-9, 450]], metres(1)), 'unproven'],
    ['an item of a type that only another version knows', find('star', [[100, 100]]), 'unproven'],
    [
      'a box',
      find('rect', [
        [100, 100],
        [300, 200],
      ]),
      [200, 150],
    ],
    [
      'a box beyond the edge',
      find('rect', [
        [-100, 100],
        [-10, 200],
      ]),
      null,
    ],
    [
      'a path',
      find('path', [
        [-10, 450],
        [-3, 450],
        [500, 450],
      ]),
      [250, 450],
    ],
    [
      "a path's side",
      find('path', [
        [-10, 450],
        [-2, 450],
        [500, 450],
      ]),
      'unproven',
    ],
    [
      'a field of view',
      find(
        'fov',
        [
          [900, 450],
          [1300, 450],
        ],
        { fovAngleDeg: 60 },
      ),
      [1009, 450],
    ],
    [
      'a field of view that looks away',
      find(
        'fov',
        [
          [-10, 450],
          [-300, 450],
        ],
        { fovAngleDeg: 60 },
      ),
      null,
    ],
    [
      "an arrow's head",
      find('arrow', [
        [-200, 450],
        [-10, 450],
      ]),
      'unproven',
    ],
    [
      'an arrow',
      find('arrow', [
        [100, 450],
        [200, 450],
      ]),
      [150, 450],
    ],
  ];
  for (const [what, found, expected] of rows) assert.deepEqual(found, expected, what);
});

test('a close-up never shows anything beyond the picture', () => {
  // The picture is scaled to 996 by 498 behind a window of 236 by 166. The middle lands at (498,
  // 249), so left is 118 - 498 = -380 and top 83 - 249 = -166. The point (100, 800) would leave a
  // gap at the left and below, so left stops at 0 and top at 166 - 498 = -332.
  const rows = [
    [900, 450, -380, -166],
    [100, 800, 0, -332],
    [0, 0, 0, 0],
    [1800, 900, 236 - 996, 166 - 498],
  ] as const;
  for (const [x, y, left, top] of rows) {
    const layout = getIncidentMapCloseupLayout({ x, y }, REGION);
    // The strict comparison tells 0 from -0, so an offset held at the edge must be a plain 0.
    assert.deepEqual(layout, { imageWidth: 996, imageHeight: 498, left, top });
  }
});
