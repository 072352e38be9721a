/*
 * Tests that a plan whose right side points down the screen is turned a quarter back, together
 * with its points and compass bearings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStraighteningTransform } from './display-transform.ts';

test('turns a plan upright, and pointers and bearings with it', () => {
  const transform = createStraighteningTransform({ x: 100, y: 100 }, { x: 100, y: 200 });
  assert.ok(transform);
  // The cosine of 90 degrees comes out near 6e-17 rather than 0, so exact coordinates would fail
  // `deepEqual`.
  const rounded = ({ x, y }: { x: number; y: number }) => [
    Math.round(x * 1e9) / 1e9,
    Math.round(y * 1e9) / 1e9,
  ];
  assert.equal(transform.rotationDeg, -90);
  assert.deepEqual(rounded(transform.forward({ x: 100, y: 200 })), [200, 100]);
  assert.deepEqual(rounded(transform.inverse({ x: 200, y: 100 })), [100, 200]);
  assert.deepEqual([10, 350, null].map(transform.adjustBearing), [280, 260, 270]);
});

test('makes no transform of a plan without a place', () => {
  assert.equal(createStraighteningTransform({ x: Number.NaN, y: 0 }, { x: 1, y: 1 }), null);
});
