/*
 * Checks how a lock request becomes a stored view: numbers are brought within their limits, and a
 * request without a lock or a full place gives null.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getLockedMapExportView } from './locked-view.ts';

const PLACE = { locked: true, lat: 49.28, lng: -123.12, zoom: 15 };

test('a locked view lies within the map, and its picture within its limits', () => {
  // A side below its minimum gets its default, so a height of 239 becomes 900, and the width is
  // then raised to twice the height, up to 4096.
  const rows = [
    [
      { width: 1360, height: 900 },
      { width: 1800, height: 900 },
    ],
    [
      { width: 5000, height: 3000 },
      { width: 4096, height: 3000 },
    ],
    [
      { width: 1000, height: 239 },
      { width: 1800, height: 900 },
    ],
    [
      { width: '319', height: '900' },
      { width: 1800, height: 900 },
    ],
    [{ zoom: 15.12345 }, { zoom: 15.123 }],
    [
      { zoom: 25, lng: 190, lat: 89 },
      { zoom: 19, lng: -170, lat: 85.05112878 },
    ],
  ] as const;
  for (const [given, expected] of rows) {
    const view = getLockedMapExportView({ ...PLACE, ...given });
    // Laying the expected fields over the view changes nothing only if they already match.
    assert.deepEqual({ ...view, ...expected }, view);
    assert.deepEqual(getLockedMapExportView({ locked: true, ...view }), view, 'a stored view stays as it is');
  }
});

test('a lock without a place is refused, not moved to 0, 0', () => {
  const rows = [{ locked: false }, { lat: null }, { lng: '' }, { zoom: undefined }, { lat: 'north' }];
  for (const missing of rows) assert.equal(getLockedMapExportView({ ...PLACE, ...missing }), null);
});
