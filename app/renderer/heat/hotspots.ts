import { interpolate } from '../../src/shared/maps/heat-pixels.ts';
import type { HeatPoints } from './points.ts';

/** How far apart two hotspots must lie on the map, as a share of the heat's radius setting. */
const SCALES = [
  [2, 1.2],
  [8, 1],
  [13, 0.84],
  [19, 0.64],
] as const;

/** In pixels of the map. */
export function getGlobalHeatHotspotThreshold(setting: number, zoom: number): number {
  const threshold = Math.max(16, setting || 70) * interpolate(SCALES, zoom);
  return Math.min(145, Math.max(28, threshold));
}

/** More columns than any map has cells. */
const STRIDE = 2 ** 26;
const AROUND = [-STRIDE - 1, -STRIDE, -STRIDE + 1, -1, 1, STRIDE - 1, STRIDE, STRIDE + 1];

/** Counts the groups of neighbouring points. All points count, so that panning doesn't change the figure. */
export function countGlobalHeatHotspots({ x, y }: HeatPoints, setting: number, zoom: number): number {
  const perCell = 2 ** zoom / Math.max(8, 0.7 * getGlobalHeatHotspotThreshold(setting, zoom));
  const cells = new Set<number>();
  x.forEach((column, index) => {
    cells.add(Math.floor((y[index] as number) * perCell) * STRIDE + Math.floor(column * perCell));
  });
  let hotspots = 0;
  for (const cell of cells) {
    hotspots++;
    const group = [cell];
    cells.delete(cell);
    for (const member of group) {
      for (const step of AROUND) if (cells.delete(member + step)) group.push(member + step);
    }
  }
  return hotspots;
}
