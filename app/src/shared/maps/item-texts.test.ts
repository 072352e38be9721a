/*
 * Checks how items get their numbers and one-line summaries, and where labels go when icons or
 * names crowd each other. The layout tests turn the returned map into a plain object from index to
 * lift: 0 is right above the icon, a positive lift is higher, a negative one hangs below, and an
 * absent index isn't drawn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getMapItemSummary, getNextMapAutoLabel, isGenericLabel } from './item-texts.ts';
import { findLabelAt, selectNonOverlappingMapLabelIndexes } from './label-layout.ts';
import { asMapItem } from './map-items.ts';

test('new items are numbered by their type', () => {
  // Only the first two count: labels are trimmed and matched whatever their case, but "Pin 4b"
  // doesn't end in its number, and "Pin 9" belongs to a note.
  const items = [
    ...['Pin 1', ' pin 4 ', 'Pin 4b', 'Pin'].map((label) => asMapItem({ label })),
    asMapItem({ type: 'text', label: 'Pin 9' }),
  ];
  assert.equal(getNextMapAutoLabel(items, 'pin'), 'Pin 5');
  assert.equal(getNextMapAutoLabel(items, 'text'), 'Note 1');
});

test('an item is told in one line', () => {
  assert.equal(getMapItemSummary(asMapItem({ type: 'fov' })), 'Field of View - 60 degrees');
  assert.equal(
    getMapItemSummary(asMapItem({ type: 'circle', label: 'Gate', radiusM: 12.6 })),
    'Gate - radius 13 m',
  );
  assert.equal(getMapItemSummary(asMapItem({ lat: 49.2827, lng: -123 })), 'Pin - 49.28270, -123.00000');
  // The isolate marks keep the right-to-left label from reordering the coordinates.
  assert.equal(
    getMapItemSummary(asMapItem({ label: 'كاميرا ٢', lat: 49.2827, lng: -123 })),
    '\u2068كاميرا ٢\u2069 - 49.28270, -123.00000',
  );
});

test('labels make room for those that say more', () => {
  assert.deepEqual(['Pin 3', 'incident pin #12', 'Front door', 'Pin 3b'].map(isGenericLabel), [
    true,
    true,
    false,
    false,
  ]);
  // Above, the name's lower edge is at 90; below, it is at 100 - 10 + 10 + 40 + 20 = 160, hence
  // the lift of -70. With padding, a name takes 50 pixels to each side of its point.
  const label = (index: number, x: number, priority: number, force = false) => ({
    index,
    pt: { x, y: 100 },
    size: 40,
    width: 84,
    height: 20,
    yOffset: 10,
    priority,
    force,
  });
  // The forced label is placed first and takes 240 to 340, so label 2, which needs 200 to 300,
  // must hang.
  const shown = selectNonOverlappingMapLabelIndexes([
    label(0, 100, 1),
    label(1, 150, 20),
    label(2, 250, 20), // Touches the one before.
    label(3, 290, 1, true), // The selected item.
    label(4, 125, 1), // Between the first two: no room is left.
  ]);
  assert.deepEqual(Object.fromEntries(shown), { 0: -70, 1: 0, 2: -70, 3: 0 });

  // Three pins at one place, of which the last drawn lies on top, and a fourth beside them, with room only below.
  const piled = [label(4, 100, 20), label(5, 100, 1), label(6, 110, 1), label(7, 200, 1)];
  // Each further name stands 24 higher: its height of 20 and a gap of 4.
  const inPile = { 6: 0, 5: 24, 4: 48 };
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(piled)), { ...inPile, 7: -70 });
  const selected = [label(4, 100, 20, true), label(5, 100, 1)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(selected)), { 4: 0, 5: 24 });

  // A name that would stand on the icon behind its own hangs below, unless it would then seem to be another icon's.
  const under = (index: number, y: number) => ({ ...label(index, 110, 20), pt: { x: 110, y } });
  // Above its icon, name 9 would span 120 to 140 and cover icon 8, whose body reaches down to 131.
  const near = [label(8, 100, 20), under(9, 150)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(near)), { 8: 0, 9: -70 });
  const between = [...near, under(10, 230)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(between)), { 8: 0, 9: 0, 10: 0 });
});

test('a name without an icon stands on its place, or not at all', () => {
  const name = { index: 1, pt: { x: 9, y: 9 }, size: 0, width: 70, height: 12, yOffset: -8, priority: 2 };
  const shown = selectNonOverlappingMapLabelIndexes([name, { ...name, index: 2, pt: { x: 30, y: 16 } }]);
  assert.deepEqual(Object.fromEntries(shown), { 1: 0 });
});

test('of icons that touch, each has its own name beside it', () => {
  // The lift below is -(10 + 54 + 12) = -76. The car has the lower index at equal priority, so it
  // is placed first.
  const car = {
    index: 1,
    pt: { x: 300, y: 300 },
    size: 54,
    width: 70,
    height: 12,
    yOffset: 32,
    priority: 20,
  };
  const [above, below] = [0, -76];
  const cases: [taxi: [x: number, y: number], car: number, taxi: number][] = [
    [[300, 342], above, below],
    [[300, 258], below, above],
    [[342, 300], above, below], // The names have no room side by side.
    [[330, 330], above, below],
    [[340, 260], below, above],
  ];
  for (const [[x, y], ofCar, ofTaxi] of cases) {
    const labels = [car, { ...car, index: 2, pt: { x, y }, width: 24 }];
    const shown = selectNonOverlappingMapLabelIndexes(labels);
    assert.deepEqual(Object.fromEntries(shown), { 1: ofCar, 2: ofTaxi }, `a taxi at ${x}, ${y}`);
    const drawn = labels.map((label) => ({ ...label, lift: shown.get(label.index) ?? 0 }));
    // Six pixels above the lower edge is the middle of a name 12 high.
    assert.equal(findLabelAt({ x: x + 5, y: y - 32 - ofTaxi - 6 }, drawn), 2);
  }
});
