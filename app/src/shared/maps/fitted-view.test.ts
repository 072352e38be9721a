/*
 * Tests the map view chosen for a set of items, from the box around them to its centre and whole
 * zoom level. The centre is rounded before comparing, while the zoom must match exactly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MapItem } from '../cases/map-records.ts';
import { getFittedMapViewForItems, MAP_DEFAULT_VIEW } from './fitted-view.ts';
import { asMapItem } from './map-items.ts';

const CANVAS = { width: 980, height: 620 };
const pin = (lat: number, lng: number) => asMapItem({ lat, lng });

test('the fitted view shows all items', () => {
  // Two pins on one spot span nothing, so the fitting zoom is infinite and the maximum caps it at
  // 19. For longitudes -179, -1, 10 and 179, the widest gap is the 178 degrees from -179 to -1.
  // The box therefore runs from -1 to 181, with its middle at 90.
  const cases: [what: string, items: readonly MapItem[], view: object][] = [
    ['nothing', [], MAP_DEFAULT_VIEW],
    ['two pins on one spot', [pin(49, 8), pin(49, 8)], { lat: 49, lng: 8, zoom: 19 }],
    ['a wide area', [pin(0, -50), pin(0, 50)], { lat: 0, lng: 0, zoom: 3 }],
    ['both sides of the antimeridian', [pin(0, 179), pin(0, -179)], { lat: 0, lng: 180, zoom: 8 }],
    [
      'both sides of the antimeridian and of Greenwich',
      [pin(0, 179), pin(0, -179), pin(0, -1), pin(0, 10)],
      { lat: 0, lng: 90, zoom: 2 },
    ],
    [
      'a path whose pins are elsewhere',
      [asMapItem({ type: 'path', pathPoints: [pin(10, 20), pin(10, 21)] })],
      { lat: 10, lng: 20.5, zoom: 9 },
    ],
    ['a circle', [asMapItem({ type: 'circle', radiusM: 50_000 })], { lat: 0, lng: 0, zoom: 9 }],
  ];
  for (const [what, items, expected] of cases) {
    const { lat, lng, zoom } = getFittedMapViewForItems(items, CANVAS);
    const rounded = { lat: Math.round(lat * 1e6) / 1e6, lng: Math.round(lng * 1e6) / 1e6, zoom };
    assert.deepEqual(rounded, expected, what);
  }
});

test('what fits into no view is shown as small as possible', () => {
  const { zoom } = getFittedMapViewForItems([pin(85, 0), pin(-85, 179)], { width: 320, height: 260 });
  assert.equal(zoom, 2);
});
