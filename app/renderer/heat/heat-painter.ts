import { getGlobalHeatVisualRadius, type HeatPicture, paintHeat } from '../../src/shared/maps/heat-pixels.ts';
import { countGlobalHeatHotspots } from './hotspots.ts';
import { type HeatFrame, type HeatPoints, placeHeatPoints } from './points.ts';

/**
 * A worker of the page, which paints the heat: with 100,000 points that takes longer than a frame. It is sent the points
 * whenever they change, and answers each request.
 */

export interface HeatRequest extends HeatFrame {
  /** As the user has set it, in pixels. */
  readonly radius: number;
  /** From 0 to 1. */
  readonly intensity: number;
}

export interface HeatAnswer {
  readonly picture: HeatPicture;
  readonly hotspots: number;
}

let points: HeatPoints;

addEventListener('message', ({ data }: MessageEvent<HeatPoints | HeatRequest>) => {
  if ('weight' in data) {
    points = data;
    return;
  }
  const { view, width, height, radius, intensity } = data;
  const picture = paintHeat(placeHeatPoints(points, data), {
    width,
    height,
    radius: getGlobalHeatVisualRadius(radius, view.zoom),
    intensity,
  });
  const hotspots = countGlobalHeatHotspots(points, radius, Math.round(view.zoom));
  postMessage({ picture, hotspots } satisfies HeatAnswer, { transfer: [picture.data.buffer] });
});
