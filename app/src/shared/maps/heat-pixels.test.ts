/*
 * Tests the heat picture by painting points and reading the colour at places given in map pixels.
 * Colours are relative to the densest place, so most expectations compare crowds with single
 * points.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getGlobalHeatVisualRadius, type HeatOptions, type HeatPoint, paintHeat } from './heat-pixels.ts';

/** Paints a map of 1200 by 600 pixels. Returns what colours a place in it. */
function paint(points: readonly HeatPoint[], { intensity = 1, focus }: Partial<HeatOptions> = {}) {
  // A radius of 60 makes cells of 5 map pixels, so the picture is 241 cells wide and x = 300 is
  // column 60.
  const picture = paintHeat(points, { width: 1200, height: 600, radius: 60, intensity, focus });
  return (x: number, y: number) => {
    const pixel = Math.round(y / picture.cellSize) * picture.width + Math.round(x / picture.cellSize);
    return [...picture.data.slice(4 * pixel, 4 * pixel + 4)];
  };
}
const at = (x: number, y: number, weight = 1): HeatPoint => ({ x, y, weight });

test('a lone point fades from red to nothing within its radius', () => {
  // The weight of 0.2 does not dim the centre, which is itself the densest place. At 40 of 60
  // pixels the density is a ninth of that, and its square root gives a closeness of 1/3, hence
  // opacity 55.
  const colourAt = paint([at(300, 300, 0.2)]);
  assert.deepEqual(
    [300, 320, 340, 360].map((x) => colourAt(x, 300)),
    [
      [255, 56, 56, 140],
      [255, 132, 3, 92],
      [255, 212, 0, 55],
      [0, 0, 0, 0],
    ],
  );
  assert.equal(paint([at(300, 300)], { intensity: 0.2 })(300, 300)[3], 28);
});

test('among thousands of points, only the densest place is red', () => {
  const crowd = (count: number, x: number) =>
    Array.from({ length: count }, (_none, index) => at(x + (index % 10), 300));
  const colourAt = paint([...crowd(3000, 200), ...crowd(300, 600), at(1000, 300)]);
  const opacities = [205, 605, 1000].map((x) => colourAt(x, 300)[3]);
  assert.deepEqual(opacities, [140, 53, 3]);
});

test('what lies around the focus takes no colour from it', () => {
  // Nine points against one put the middle at a closeness of 1/3. The focus spans x from 300 to
  // 900, so its lone point sets the scale and the denser place outside is capped at full colour.
  // An empty focus falls back to the whole map.
  const points = [at(600, 300), ...Array.from({ length: 9 }, () => at(100, 300))];
  const opacitiesWith = (focus?: HeatOptions['focus']) => {
    const colourAt = paint(points, { focus });
    return [100, 600].map((x) => colourAt(x, 300)[3]);
  };
  assert.deepEqual(opacitiesWith(), [140, 55]);
  assert.deepEqual(opacitiesWith({ width: 600, height: 300 }), [140, 140]);
  assert.deepEqual(paint([at(100, 300)], { focus: { width: 600, height: 300 } })(100, 300)[3], 140);
});

test('a point beside the map warms its edge', () => {
  assert.ok(Number(paint([at(-50, 300)])(0, 300)[3]) > 0);
  // NaN fails the range check, so that point is skipped like the one out of reach.
  assert.deepEqual(paint([at(-61, 300), at(Number.NaN, 1)])(0, 300), [0, 0, 0, 0]);
});

test('the radius shrinks as the map zooms in', () => {
  // At zoom 15 the scale lies three quarters of the way from 1 to 0.78, so 70 becomes 58.45. A
  // setting of 0 counts as 70, and 28 at zoom 19 would give 17.36 but is raised to 18.
  const radii = [
    [70, 2],
    [70, 12],
    [70, 15],
    [0, 25],
    [28, 19],
    [96, 1],
  ].map(([setting = 0, zoom = 0]) => Math.round(100 * getGlobalHeatVisualRadius(setting, zoom)) / 100);
  assert.deepEqual(radii, [122.5, 70, 58.45, 43.4, 18, 168]);
});
