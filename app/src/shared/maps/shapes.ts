import type { MapItem, MapPoint } from '../cases/map-records.ts';
import type { MapFrame } from './map-frame.ts';
import { MAP_FOV_MAX_DEG, MAP_FOV_MIN_DEG } from './map-items.ts';
import type { PixelPoint } from './projection.ts';

/** Where the shapes of a map lie on its canvas, for drawing and for hit tests. */

export const distanceBetween = (one: PixelPoint, other: PixelPoint): number =>
  Math.hypot(one.x - other.x, one.y - other.y);

/** A field of view without a stored aperture has 60 degrees. */
export const clampFovAngle = (degrees: number | null): number =>
  Math.min(MAP_FOV_MAX_DEG, Math.max(MAP_FOV_MIN_DEG, degrees || 60));

/** The second point of a box, an arrow or a field of view. */
export const secondPointOf = ({ lat, lng, lat2, lng2 }: MapItem): MapPoint => ({
  lat: lat2 ?? lat,
  lng: lng2 ?? lng,
});

interface Circle {
  readonly centre: PixelPoint;
  readonly radius: number;
}

/** However small, a circle stays visible. */
const SMALLEST_CIRCLE = 8;
/** At the equator, at zoom 0. */
const METERS_PER_PIXEL = 156_543.033_92;

export function circleOnScreen(item: MapItem, frame: MapFrame): Circle {
  const metersPerPixel = (METERS_PER_PIXEL * Math.cos((item.lat * Math.PI) / 180)) / 2 ** frame.view.zoom;
  return {
    centre: frame.toScreen(item),
    radius: Math.max(SMALLEST_CIRCLE, (item.radiusM ?? 0) / Math.max(1e-4, metersPerPixel)),
  };
}

export interface Sector {
  readonly apex: PixelPoint;
  readonly aim: PixelPoint;
  readonly radius: number;
  /** In radians, clockwise from the right. */
  readonly heading: number;
  /** Half of the aperture, in radians. */
  readonly half: number;
}

/** Null at a zoom at which nothing could be seen of it. */
export function sectorOnScreen(item: MapItem, frame: MapFrame): Sector | null {
  const [apex, aim] = frame.shapeToScreen([item, secondPointOf(item)]) as [PixelPoint, PixelPoint];
  const radius = distanceBetween(apex, aim);
  if (radius < 1) return null;
  const heading = Math.atan2(aim.y - apex.y, aim.x - apex.x);
  return { apex, aim, radius, heading, half: (clampFovAngle(item.fovAngleDeg) * Math.PI) / 360 };
}

/** The corners of a box, which lies along the meridians. The first and the third are its stored points. */
export function boxOnScreen(item: MapItem, frame: MapFrame): readonly PixelPoint[] {
  const { lat, lng } = item;
  const far = secondPointOf(item);
  return frame.shapeToScreen([item, { lat, lng: far.lng }, far, { lat: far.lat, lng }]);
}

/** The points of a path, or the two ends of an arrow. */
export const lineOnScreen = (item: MapItem, frame: MapFrame): readonly PixelPoint[] =>
  frame.shapeToScreen(item.type === 'path' ? item.pathPoints : [item, secondPointOf(item)]);
