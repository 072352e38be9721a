/*
 * Checks how stored marker keys are resolved and how icon sizes come out in whole pixels. One case
 * list serves both lookups, since the heat filter's key is derived from the marker found. The
 * marker table is also held against the image files on disk.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import { builtFile } from '../../utils/build-folder.ts';
import {
  DIRECTION_ARROW,
  getDirectionArrowSize,
  getHeatFilterKey,
  getMarker,
  getMarkerSize,
  HEAT_FILTER_OPTIONS,
  MARKERS,
} from './markers.ts';

test('finds the marker and the heat filter of a stored key, also of an old or unknown one', () => {
  const cases: readonly (readonly [string, string, string])[] = [
    ['theft', 'theft', 'theft'],
    [' woman ', 'woman', 'person'],
    ['person', 'man', 'person'],
    ['Theft', 'incident', 'incident'],
    ['', 'incident', 'incident'],
  ];
  for (const [key, marker, filter] of cases) {
    assert.deepEqual([getMarker(key).value, getHeatFilterKey(key)], [marker, filter], key);
  }
  assert.equal(MARKERS.length, 21);
  for (const { file } of [...MARKERS, DIRECTION_ARROW]) {
    assert.ok(existsSync(builtFile('assets', 'map-markers', file)), file);
  }
  // The five person markers share the first entry, so 21 markers give 17 labels in table order.
  assert.equal(
    HEAT_FILTER_OPTIONS.map(({ label }) => label).join(),
    [
      'Person,Incident,Break & Enter,Theft,Camera,Damage,Evidence,Fire,Alert,Note,Car,SUV,Pickup Truck',
      'Guard Vehicle,Police,Ambulance,Fire Truck',
    ].join(),
  );
});

test('sizes markers by zoom, selection, view and preset', () => {
  // Fourth case: 46 + 2.5 × 2 is 51, selection makes it 61, interior rounds 45.75 to 46, and large
  // rounds 57.5 to 58. In the fifth, the interior floor of 30 applies before small takes its 0.8.
  const cases: readonly (readonly [number, ...Parameters<typeof getMarkerSize>])[] = [
    [38, 'theft', 4],
    [47, 'theft', 15.25],
    [35, 'theft', 15.25, false, 'interior'],
    [58, 'theft', 17.5, true, 'interior', 'large'],
    [24, 'theft', 2, false, 'interior', 'small'],
    [73, 'police', 15, false, 'geographic', 'large'],
    [66, 'police', 19],
    [76, 'police', 19, true],
  ];
  for (const [size, ...given] of cases) assert.equal(getMarkerSize(...given), size, given.join());
  assert.deepEqual(
    [getDirectionArrowSize(2), getDirectionArrowSize(), getDirectionArrowSize(19, true)],
    [28, 34, 48],
  );
});
