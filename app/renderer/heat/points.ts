import type { GlobalHeatMapItem } from '../../src/shared/cases/map-records.ts';
import { getGlobalHeatWeight } from '../../src/shared/maps/heat-filter.ts';
import type { HeatPoint } from '../../src/shared/maps/heat-pixels.ts';
import { type MapView, project, shortestWorldDelta } from '../../src/shared/maps/projection.ts';

/** Many pins, projected once: there can be 100,000, and the map draws them anew with each move. */
export interface HeatPoints {
  /** World pixels at zoom 0. */
  readonly x: Float64Array;
  readonly y: Float64Array;
  readonly weight: Float64Array;
}

export interface HeatFrame {
  readonly view: MapView;
  readonly width: number;
  readonly height: number;
}

export function projectHeatPoints(items: readonly GlobalHeatMapItem[]): HeatPoints {
  const places = items.map(({ lat, lng }) => project(lat, lng, 0));
  return {
    x: Float64Array.from(places, ({ x }) => x),
    y: Float64Array.from(places, ({ y }) => y),
    weight: Float64Array.from(items, getGlobalHeatWeight),
  };
}

/** The points in pixels of the frame, each at the copy that is nearest to the frame's centre. */
export function* placeHeatPoints(
  { x, y, weight }: HeatPoints,
  { view, width, height }: HeatFrame,
): Generator<HeatPoint> {
  const { zoom } = view;
  const scale = 2 ** zoom;
  const centre = project(view.lat, view.lng, zoom);
  for (let index = 0; index < x.length; index++) {
    yield {
      x: width / 2 + shortestWorldDelta(centre.x, (x[index] as number) * scale, zoom),
      y: height / 2 + (y[index] as number) * scale - centre.y,
      weight: weight[index] as number,
    };
  }
}

/** The most pins and labels that are drawn at once. Heat and totals always count every point. */
export const GLOBAL_HEAT_MARKER_LIMIT = 2000;
/** A pin or label whose point lies this far outside may still reach into the frame. */
const OUTSKIRTS = 130;

/** Returns the indexes of the points to draw as pins: first those in sight, each time in their own order. */
export function prioritizeGlobalHeatMarkers(
  points: HeatPoints,
  frame: HeatFrame,
  limit = GLOBAL_HEAT_MARKER_LIMIT,
): readonly number[] {
  const inSight: number[] = [];
  const nearby: number[] = [];
  let index = 0;
  for (const { x, y } of placeHeatPoints(points, frame)) {
    if (inSight.length >= limit) break;
    const outside = Math.max(-x, x - frame.width, -y, y - frame.height);
    if (outside <= 0) inSight.push(index);
    else if (outside <= OUTSKIRTS) nearby.push(index);
    index++;
  }
  return [...inSight, ...nearby].slice(0, limit);
}
