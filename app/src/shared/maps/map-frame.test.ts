/*
 * Checks that a frame's conversions between map and screen agree with each other through zooming,
 * dragging, the turn of an upright plan and the antimeridian. A view change yields only a new
 * view, so each step builds a new frame with the same size and plan.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMapFrame, moveView, type PlanAxis, zoomAbout } from './map-frame.ts';
import type { PixelPoint } from './projection.ts';

const SIZE = { width: 800, height: 600 };
const VIEW = { lat: 49.2827, lng: -123.1207, zoom: 15 };
const TURNED: PlanAxis = {
  center: { lat: 49.283, lng: -123.12 },
  edge: { lat: 49.2835, lng: -123.1195 },
};

const assertNear = (one: PixelPoint, other: PixelPoint, what: string) =>
  assert.ok(Math.hypot(one.x - other.x, one.y - other.y) < 1e-3, `${what}: ${JSON.stringify([one, other])}`);

test('zooming and dragging keep the same point under the pointer, also on a plan that is shown upright', () => {
  const at = { x: 650, y: 120 };
  for (const upright of [null, TURNED]) {
    const frame = createMapFrame(VIEW, SIZE, upright);
    const point = frame.toMap(at);
    assertNear(frame.toScreen(point), at, 'there and back');
    const nearer = createMapFrame(zoomAbout(frame, at, 17.5), SIZE, upright);
    assertNear(nearer.toScreen(point), at, 'zoomed');
    // The drag moves the point from 650, 120 by -70 and 30.
    const dragged = createMapFrame(moveView(VIEW, { x: -70, y: 30 }), SIZE, upright);
    assertNear(dragged.toScreen(point), { x: 580, y: 150 }, 'dragged');
  }
  const { toScreen } = createMapFrame(VIEW, SIZE, TURNED);
  // Upright means that the plan's centre and the middle of its right side are level.
  assert.ok(Math.abs(toScreen(TURNED.center).y - toScreen(TURNED.edge).y) < 1e-6);
});

test('no shape is torn at the edge of the world', () => {
  const { shapeToScreen } = createMapFrame({ lat: 0, lng: 0, zoom: 2 }, SIZE);
  const [west, east] = shapeToScreen([
    { lat: 0, lng: -175 },
    { lat: 0, lng: 175 },
  ]) as [PixelPoint, PixelPoint];
  // The points are 10 degrees apart across the antimeridian: 10 / 360 of a world 1024 pixels wide
  // is about 28, with east to the left of west.
  assert.equal(Math.round(west.x - east.x), 28);
});
