/*
 * Checks which stored scenes and pictures inspectRetainedGeometry accepts. The first test keeps a
 * valid scene and varies the picture. The second varies the scene and also checks the reason,
 * because a picture that doesn't fit is refused with another one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspectRetainedGeometry } from './retained-geometry.ts';

const VIEW = { lat: 49.28, lng: -123.12, zoom: 15, width: 1600, height: 800 };
const GEOMETRY = { frameWidth: 1600, frameHeight: 800, captureWidth: 1600, captureHeight: 800 };
const SCENE = { version: 3, captureGeometryVersion: 2, captureGeometry: GEOMETRY, lockedView: VIEW };

test('a picture of any density fits its scene, up to a rounded pixel', () => {
  // The cross products may differ by 2 * (1600 + 800) = 4800. A width of 1606 is off by 6 * 800 =
  // 4800 and fits; 1607 is off by 5600. The last has the right shape, but a side above 32,768.
  for (const [width, height, fits] of [
    [1600, 800, true],
    [3200, 1600, true],
    [1606, 800, true],
    [1607, 800, false],
    [40_000, 20_000, false],
  ] as const) {
    assert.equal(inspectRetainedGeometry(SCENE, { width, height }).supported, fits, `${width} x ${height}`);
  }
});

test('places are found only in pictures whose geometry is known', () => {
  const small = { ...VIEW, width: 700, height: 500 };
  // Without a capture version, a scene counts as version 1, whose frame is at least 900 x 640 even
  // for a smaller view.
  const { captureGeometryVersion, captureGeometry, ...first } = SCENE;
  assert.deepEqual(inspectRetainedGeometry({ ...first, lockedView: small }, small).geometry, {
    view: small,
    frameWidth: 900,
    frameHeight: 640,
    captureWidth: 700,
    captureHeight: 500,
  });
  const scenes = [
    null,
    { ...SCENE, version: 2 },
    { ...SCENE, captureGeometryVersion: 3 },
    { ...SCENE, captureGeometry: { ...GEOMETRY, frameWidth: 1601 } },
    ...[{ zoom: 1.5 }, { lat: 86 }, { lng: null }, { lat: true }, { width: 4097 }, { height: 119 }].map(
      (wrong) => ({ ...first, lockedView: { ...VIEW, ...wrong } }),
    ),
  ];
  for (const scene of scenes) {
    const { supported, reason } = inspectRetainedGeometry(scene, VIEW);
    assert.equal(supported, false, JSON.stringify(scene));
    assert.match(reason, /^Retained map display geometry is unsupported or unavailable\. Original snapshot/);
  }
});
