/*
 * Follows pins from map items to positions in time. Items are first built into tracks, and the
 * tracks are then evaluated at an elapsed time with a distance function that the caller supplies.
 * One test passes a flat distance to keep the numbers round, while others use the great circle.
 * Nothing is kept between evaluations, so times can be asked for in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MapPoint } from '../cases/map-records.ts';
import {
  buildMotionTracks,
  evaluateMotionTracks,
  getMotionDurationMs,
  getPathBearing,
  getSceneDurationMs,
} from './motion.ts';
import { metersBetweenLatLng } from './projection.ts';

const path = (id: number, ...pathPoints: MapPoint[]) => item(id, { type: 'path', pathPoints });
const item = (id: number, given: object) => ({
  id,
  type: 'pin' as const,
  pathPoints: [],
  motionPathId: null,
  motionSpeed: '',
  motionDelayMs: 0,
  ...given,
});
const at = (lat: number, lng: number): MapPoint => ({ lat, lng });

test('moves a pin along its path at one speed, after its delay, and holds it at the end', () => {
  // Only pin 10 gets a track: path 2 has a single point, path 99 doesn't exist, and pin 13 names
  // no path.
  const tracks = buildMotionTracks([
    path(1, at(0, 0), at(0, 3), at(1, 3)),
    path(2, at(0, 0)),
    item(10, { motionPathId: 1, motionSpeed: 'person-fast', motionDelayMs: 1000 }),
    item(11, { motionPathId: 2 }),
    item(12, { motionPathId: 99 }),
    item(13, {}),
  ]);
  const positionAt = (elapsedMs: number) =>
    evaluateMotionTracks(
      tracks,
      elapsedMs,
      (a, b) => 100 * (Math.abs(a.lat - b.lat) + Math.abs(a.lng - b.lng)),
    );

  assert.deepEqual([...positionAt(0)], [[10, { lat: 0, lng: 0, bearing: 90 }]]);
  // 3500 of 7000 ms have passed since the delay, so the pin is 200 along a length of 400, which is
  // two thirds of the first segment.
  assert.deepEqual([...positionAt(4500)], [[10, { lat: 0, lng: 2, bearing: 90 }]]);
  assert.deepEqual([...positionAt(60_000)], [[10, { lat: 1, lng: 3, bearing: 0 }]]);
  assert.deepEqual([getMotionDurationMs(tracks), getSceneDurationMs(tracks)], [8000, 10_000]);
  assert.deepEqual([getMotionDurationMs([]), getSceneDurationMs([])], [0, 0]);
});

test('takes the default pace for an unknown one, and no negative delay', () => {
  // `constructor` is inherited by every plain object, so a lookup without the own-property check
  // would return a function as the duration. The two equal points give a path of length 0, which
  // yields its last point with bearing 0.
  const [track] = buildMotionTracks([
    path(1, at(5, 5), at(5, 5)),
    item(2, { motionPathId: 1, motionSpeed: 'constructor', motionDelayMs: -5 }),
  ]);
  assert.deepEqual([track?.durationMs, track?.delayMs], [10_000, 0]);
  assert.deepEqual(evaluateMotionTracks(track ? [track] : [], 3, metersBetweenLatLng).get(2), {
    ...at(5, 5),
    bearing: 0,
  });
});

test('crosses the antimeridian instead of going round the world', () => {
  const tracks = buildMotionTracks([path(1, at(0, 179), at(0, -179)), item(2, { motionPathId: 1 })]);
  const lngAt = (elapsedMs: number) =>
    evaluateMotionTracks(tracks, elapsedMs, metersBetweenLatLng).get(2)?.lng;
  // The difference of -358 degrees wraps to 2. A quarter of the way is 179.5, and three quarters
  // is 180.5, which wraps to -179.5.
  assert.deepEqual([lngAt(2500), lngAt(7500)], [179.5, -179.5]);
});

test('gives compass bearings', () => {
  const bearings = [at(1, 0), at(0, 1), at(-1, 0), at(0, -1)].map((to) => getPathBearing(at(0, 0), to));
  assert.deepEqual(bearings, [0, 90, 180, 270]);
});
