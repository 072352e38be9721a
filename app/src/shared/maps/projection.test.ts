/*
 * Pins down the map arithmetic with known values: wrapping, projection there and back, placement
 * in a frame, and distance.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  frameProjection,
  metersBetweenLatLng,
  normLng,
  project,
  unproject,
  wrapWorldX,
} from './projection.ts';

test('wraps longitudes and world positions', () => {
  assert.deepEqual([180, -180, 190, 540, -540, -190, 360].map(normLng), [180, -180, -170, 180, -180, 170, 0]);
  // The world is 1024 pixels wide at zoom 2, so its right edge counts as 0.
  assert.deepEqual(
    [-1, 1024, 1025].map((x) => wrapWorldX(x, 2)),
    [1023, 0, 1],
  );
});

test('projects to world pixels and back', () => {
  assert.deepEqual(project(0, 0, 0), { x: 128, y: 128 });
  // Latitude 89 is clamped to the end of the square world, so it lands on the top edge instead of
  // above it.
  assert.ok(Math.abs(project(89, 0, 3).y) < 0.001);
  const { x, y } = project(49.2827, -123.1207, 15.5);
  const { lat, lng } = unproject(x, y, 15.5);
  assert.ok(Math.abs(lat - 49.2827) < 1e-9 && Math.abs(lng + 123.1207) < 1e-9);
});

test('places a point across the antimeridian where the basemap shows it', () => {
  const toFrame = frameProjection({ lat: 0, lng: 179.9, zoom: 8 }, 800, 400);
  const [near, across] = [toFrame({ lat: 0, lng: 179.9 }), toFrame({ lat: 0, lng: -179.9 })];
  assert.deepEqual(near, { x: 400, y: 200 });
  // 0.2 degrees of a world 65,536 pixels wide is about 36 pixels, added to the centre at 400.
  assert.equal(Math.round(across.x), 436);
});

test('measures the great circle', () => {
  assert.equal(Math.round(metersBetweenLatLng({ lat: 0, lng: 179.5 }, { lat: 0, lng: -179.5 })), 111_195);
});
