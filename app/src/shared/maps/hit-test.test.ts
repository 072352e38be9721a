/*
 * Tests which item or handle a press on the map finds, with places given in canvas pixels. The
 * helpers turn those pixels into coordinates through one fixed frame, and the scene uses the same
 * frame, so distances in the cases are screen distances. Items are numbered from 1 in the order
 * they are passed, and the expected results are those ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NewMapItem } from '../cases/map-records.ts';
import { findHandleAtPoint, findMapInteractiveItemAtPoint } from './hit-test.ts';
import { createMapFrame } from './map-frame.ts';
import { asMapItem } from './map-items.ts';
import type { MapScene } from './map-scene.ts';

/** At zoom 8, the canvas's middle is the world's, so that pixels are easy to place. */
const frame = createMapFrame({ lat: 0, lng: 0, zoom: 8 }, { width: 1000, height: 1000 });
const at = (x: number, y: number) => frame.toMap({ x, y });
/**
 * The far corner or end of a shape, to be spread beside `at`, which gives the first one.
 */
const second = (x: number, y: number) => ({ lat2: at(x, y).lat, lng2: at(x, y).lng });

function sceneOf(...items: readonly NewMapItem[]): MapScene {
  return {
    frame,
    items: items.map((item, index) => asMapItem(item, index + 1)),
    markerView: 'geographic',
    positions: new Map(),
    selectedId: null,
  };
}

test('a press finds what the user sees under the pointer', () => {
  const pin = { ...at(500, 500), iconKey: 'theft' };
  // The view points right from (500, 500) for 200 pixels, opening 30 degrees to either side. A
  // press at (680, 520) is about 6 degrees off its axis and hits, while (560, 560) is 45 degrees
  // off and misses.
  const fov = { type: 'fov', ...at(500, 500), ...second(700, 500), fovAngleDeg: 60 } as const;
  const box = { type: 'rect', ...at(400, 400), ...second(600, 600) } as const;
  const path = { type: 'path', pathPoints: [at(300, 300), at(700, 300)] } as const;
  // Order matters in these rows: of two equal pins the later one wins, yet a pin wins over a field
  // of view that comes after it. A path is found from 9 pixels away but not from 12, and a box
  // only by its outline.
  const cases: [
    what: string,
    items: NewMapItem[],
    press: [x: number, y: number],
    found: number | undefined,
    labelledId?: number,
  ][] = [
    ['the newer of two pins on one spot', [pin, pin], [505, 500], 2],
    ['a pin on a note', [pin, { type: 'text', ...at(500, 500) }], [500, 495], 2],
    ['a pin over a field of view', [pin, fov], [510, 500], 1],
    ['the inside of a field of view', [pin, fov], [680, 520], 2],
    ['outside its opening', [fov], [560, 560], undefined],
    ['the head of a standing pin, over a field of view', [{ ...at(500, 500) }, fov], [500, 460], 1],
    ['the outline of a box', [box], [404, 500], 1],
    ['the inside of a box', [box], [480, 500], undefined],
    ['near a path', [path], [500, 309], 1],
    ['too far from it', [path], [500, 312], undefined],
    ['a circle too small to see', [{ type: 'circle', ...at(500, 500), radiusM: 0 }], [508, 500], 1],
    [
      'a shape over the label of a pin',
      [pin, { ...path, pathPoints: [at(400, 430), at(600, 430)] }],
      [500, 430],
      2,
    ],
    ['the label of a pin', [pin], [540, 430], 1],
    ['a label below its pin, and above another one', [pin, { ...pin, ...at(500, 590) }], [500, 540], 1, 1],
  ];
  for (const [what, items, [x, y], found, labelledId] of cases) {
    // A miss gives undefined, which is also what `found` holds for it. Only the last row passes a
    // labelled id; its press lies 40 pixels below the first pin and 50 above the second.
    assert.equal(findMapInteractiveItemAtPoint({ x, y }, sceneOf(...items), labelledId)?.id, found, what);
  }
});

test('a moving pin is found where it is, and only there', () => {
  // The item's own place stays at (200, 200); the entry under its id in `positions` has to replace
  // it, not add a second place to press.
  const scene = { ...sceneOf(at(200, 200)), positions: new Map([[1, { ...at(700, 700), bearing: 0 }]]) };
  assert.equal(findMapInteractiveItemAtPoint({ x: 700, y: 700 }, scene)?.id, 1);
  assert.equal(findMapInteractiveItemAtPoint({ x: 200, y: 200 }, scene), undefined);
});

test('a shape is changed by the handle at its end', () => {
  const scene = sceneOf({ type: 'arrow', ...at(100, 100), ...second(300, 100) });
  const [arrow] = scene.items;
  assert.ok(arrow);
  // This press is some 11 pixels from the start, and the next one 13 from the end. The middle is
  // 100 pixels from both, so it finds no handle.
  assert.equal(findHandleAtPoint({ x: 108, y: 108 }, arrow, scene)?.end, 'start');
  assert.equal(findHandleAtPoint({ x: 300, y: 113 }, arrow, scene)?.end, 'end');
  assert.equal(findHandleAtPoint({ x: 200, y: 100 }, arrow, scene), undefined);
});
