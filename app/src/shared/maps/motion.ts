import type { MapItem, MapPoint } from '../cases/map-records.ts';
import { normLng } from './projection.ts';

/** How pins move along the paths of their map. */

export interface MotionTrack {
  readonly pinId: number;
  readonly points: readonly MapPoint[];
  readonly delayMs: number;
  readonly durationMs: number;
}

export interface MotionPosition extends MapPoint {
  /** In degrees clockwise from north, from 0 to less than 360. */
  readonly bearing: number;
}

type Distance = (a: MapPoint, b: MapPoint) => number;
type MovingItem = Pick<
  MapItem,
  'id' | 'type' | 'pathPoints' | 'motionPathId' | 'motionSpeed' | 'motionDelayMs'
>;

/** How long the scene holds still after the last pin has arrived. */
export const FINAL_HOLD_MS = 2000;

/** The time a pin takes for its whole path, however long that is. */
export const PACE_DURATION_MS: Readonly<Record<string, number>> = Object.freeze({
  'person-slow': 14_000,
  'person-medium': 10_000,
  'person-fast': 7000,
  'vehicle-slow': 10_000,
  'vehicle-medium': 6000,
  'vehicle-fast': 5000,
});
const DEFAULT_DURATION_MS = 10_000;

/** As people choose and read them. */
export const MAP_MOTION_PACE_OPTIONS = [
  { value: 'person-slow', label: 'Person - Slow' },
  { value: 'person-medium', label: 'Person - Medium' },
  { value: 'person-fast', label: 'Person - Fast' },
  { value: 'vehicle-slow', label: 'Vehicle - Slow' },
  { value: 'vehicle-medium', label: 'Vehicle - Medium' },
  { value: 'vehicle-fast', label: 'Vehicle - Fast' },
] as const;

const radians = (degrees: number): number => (degrees * Math.PI) / 180;
const clampRatio = (value: number): number => Math.min(1, Math.max(0, value || 0));
const orZero = (value: number): number => Math.max(0, value || 0);

export function buildMotionTracks(items: readonly MovingItem[]): MotionTrack[] {
  const paths = new Map(
    items.filter(({ type }) => type === 'path').map((path) => [path.id, path.pathPoints]),
  );
  return items.flatMap((item) => {
    const points = item.type === 'pin' && item.motionPathId ? paths.get(item.motionPathId) : undefined;
    if (!points || points.length < 2) return [];
    const durationMs = Object.hasOwn(PACE_DURATION_MS, item.motionSpeed)
      ? (PACE_DURATION_MS[item.motionSpeed] as number)
      : DEFAULT_DURATION_MS;
    return [{ pinId: item.id, points, delayMs: orZero(item.motionDelayMs), durationMs }];
  });
}

/** Where each pin is at this time, by pin id. A pin waits at the start of its path and stays at its end. */
export function evaluateMotionTracks(
  tracks: readonly MotionTrack[],
  elapsedMs: number,
  metersBetween: Distance,
): Map<number, MotionPosition> {
  return new Map(
    tracks.flatMap(({ pinId, points, delayMs, durationMs }) => {
      const progress = (orZero(elapsedMs) - delayMs) / Math.max(1, durationMs);
      const position = getPointAlongPath(points, progress, metersBetween);
      return position ? [[pinId, position]] : [];
    }),
  );
}

/** The time at which the last pin arrives; 0 if none moves. */
export const getMotionDurationMs = (tracks: readonly MotionTrack[]): number =>
  Math.max(0, ...tracks.map(({ delayMs, durationMs }) => orZero(delayMs) + orZero(durationMs)));

/** The time of the motion and the hold after it. A map without moving pins has none. */
export function getSceneDurationMs(tracks: readonly MotionTrack[], finalHoldMs = FINAL_HOLD_MS): number {
  const motionMs = getMotionDurationMs(tracks);
  return motionMs && motionMs + orZero(finalHoldMs);
}

/** The bearing in which the great circle to the second point starts. */
export function getPathBearing(from: MapPoint, to: MapPoint): number {
  const turn = radians(to.lng - from.lng);
  const [start, end] = [radians(from.lat), radians(to.lat)];
  const east = Math.sin(turn) * Math.cos(end);
  const north = Math.cos(start) * Math.sin(end) - Math.sin(start) * Math.cos(end) * Math.cos(turn);
  return ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360;
}

/** The point at this share of the path's length, from 0 to 1, and the bearing of its segment. */
export function getPointAlongPath(
  points: readonly MapPoint[],
  progress: number,
  metersBetween: Distance,
): MotionPosition | undefined {
  const last = points.at(-1);
  if (!last) return undefined;
  const segments = points.slice(1).map((to, index) => {
    const from = points[index] as MapPoint;
    return { from, to, length: orZero(metersBetween(from, to)) };
  });
  const total = segments.reduce((sum, { length }) => sum + length, 0);
  if (!total) return { lat: last.lat, lng: last.lng, bearing: 0 };

  let remaining = clampRatio(progress) * total;
  let index = 0;
  for (; index < segments.length - 1; index++) {
    const { length } = segments[index] as (typeof segments)[number];
    if (remaining <= length) break;
    remaining -= length;
  }
  const { from, to, length } = segments[index] as (typeof segments)[number];
  const ratio = length ? clampRatio(remaining / length) : 1;
  return {
    lat: from.lat + (to.lat - from.lat) * ratio,
    lng: normLng(from.lng + normLng(to.lng - from.lng) * ratio), // The shorter way, also across the antimeridian.
    bearing: getPathBearing(from, to),
  };
}
