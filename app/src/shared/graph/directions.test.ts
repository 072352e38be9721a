/*
 * Checks which arrow a link's label gets and on which side, and how far from its target the
 * arrowhead stands.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { arrowheadOn, labelWithArrow } from './directions.ts';

test('an added link reads towards its target', () => {
  const from = { x: 0, y: 0 };
  for (const [x, y, label] of [
    [9, 1, 'owns →'],
    [0, 9, 'owns ↓'],
    [-9, 0, '← owns'],
    [-9, -9, '↖ owns'],
    [9, -9, 'owns ↗'],
  ] as const) {
    assert.equal(labelWithArrow('owns', { from, to: { x, y } }), label);
  }
});

test("an arrowhead stands before the target's disc, and never on its caption", () => {
  const middle = { x: 0, y: 0 };
  const caption = { left: -40, right: 40, top: 25, bottom: 61 };
  const tipFrom = (x: number, y: number) => {
    const pointAt = (share: number) => ({ x: x * (1 - share), y: y * (1 - share) });
    const [tip] = arrowheadOn(pointAt, { middle, radius: 21, caption }, 10) ?? [];
    return tip && Math.round(tip.y);
  };
  assert.equal(tipFrom(0, -200), -22);
  // With the tip at 22, the tail at 32 would lie on the caption. In steps of 2, 62 is the first
  // tip beyond its bottom at 61.
  assert.equal(tipFrom(0, 200), 62);
  // The tip must stay less than 40 from the middle to leave room for the arrowhead, and up to
  // there disc or caption covers it.
  assert.equal(tipFrom(0, 50), undefined);
});
