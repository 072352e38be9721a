import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getMapItemSummary, getNextMapAutoLabel, isGenericLabel } from './item-texts.ts';
import { selectNonOverlappingMapLabelIndexes } from './label-layout.ts';
import { asMapItem } from './map-items.ts';

test('new items are numbered by their type', () => {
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
  const shown = selectNonOverlappingMapLabelIndexes([
    label(0, 100, 1),
    label(1, 150, 20),
    label(2, 250, 20), // Touches the one before.
    label(3, 290, 1, true), // The selected item.
  ]);
  assert.deepEqual([...shown.keys()].sort(), [1, 3]);

  // Three pins at one place, of which the last drawn lies on top, and a fourth beside them.
  const piled = [label(4, 100, 20), label(5, 100, 1), label(6, 110, 1), label(7, 200, 1)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(piled)), { 6: 0, 5: 24, 4: 48 });
  const selected = [label(4, 100, 20, true), label(5, 100, 1)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(selected)), { 4: 0, 5: 24 });

  // A name that would stand on the icon behind its own hangs below, unless it would then seem to be another icon's.
  const under = (index: number, y: number) => ({ ...label(index, 110, 20), pt: { x: 110, y } });
  const near = [label(8, 100, 20), under(9, 150)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(near)), { 8: 0, 9: -70 });
  const between = [...near, under(10, 230)];
  assert.deepEqual(Object.fromEntries(selectNonOverlappingMapLabelIndexes(between)), { 8: 0, 9: 0, 10: 0 });
});
