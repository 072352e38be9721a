import type { PixelPoint } from './projection.ts';

/** Turns the map about a building plan's centre, so that the plan stands upright. */
export interface StraighteningTransform {
  /** From -180 to 180, clockwise on the screen. */
  readonly rotationDeg: number;
  /** From the map's frame to the straightened one. */
  forward(point: PixelPoint): PixelPoint;
  inverse(point: PixelPoint): PixelPoint;
  /** A compass bearing as it shows in the straightened frame, from 0 to less than 360. */
  adjustBearing(bearingDeg: number | null): number;
}

/** Returns null unless all coordinates are finite. `edge` lies under the middle of the plan's right side. */
export function createStraighteningTransform(
  center: PixelPoint,
  edge: PixelPoint,
): StraighteningTransform | null {
  if (![center.x, center.y, edge.x, edge.y].every(Number.isFinite)) return null;
  const angle = Math.atan2(edge.y - center.y, edge.x - center.x);
  const rotationDeg = (-angle * 180) / Math.PI;
  return Object.freeze({
    rotationDeg,
    forward: (point: PixelPoint) => rotatePoint(point, center, -angle),
    inverse: (point: PixelPoint) => rotatePoint(point, center, angle),
    adjustBearing: (bearingDeg: number | null) => ((((bearingDeg ?? 0) + rotationDeg) % 360) + 360) % 360,
  });
}

/** Turns a point clockwise, as seen on a screen whose y axis points down. */
export function rotatePoint(point: PixelPoint, center: PixelPoint, angleRad: number): PixelPoint {
  const [dx, dy] = [point.x - center.x, point.y - center.y];
  const [sine, cosine] = [Math.sin(angleRad), Math.cos(angleRad)];
  return { x: center.x + dx * cosine - dy * sine, y: center.y + dx * sine + dy * cosine };
}
