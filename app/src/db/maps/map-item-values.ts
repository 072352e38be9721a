import type { MapPoint } from '../../shared/cases/map-records.ts';
import {
  MAP_FOV_MAX_DEG,
  MAP_FOV_MIN_DEG,
  MAP_ICON_SIZES,
  MAP_ITEM_TYPES,
  MAP_MOTION_MAX_DELAY_MS,
  MAP_PATH_MAX_POINTS,
} from '../../shared/maps/map-items.ts';
import { PACE_DURATION_MS } from '../../shared/maps/motion.ts';
import { MAX_LATITUDE } from '../../shared/maps/projection.ts';
import { readList, readNumber, readRecord, readText } from '../../shared/values/read.ts';

/** The rules for the values of map items. Each function returns the value to keep, or throws. */

/** One of the words, in any letter case. An empty value stands for the default. */
function readWord(value: unknown, words: readonly string[], byDefault: string, refusal: string): string {
  const word = readText(value).toLowerCase();
  if (word && !words.includes(word)) throw new Error(refusal);
  return word || byDefault;
}

/** Yes or no in a column; null for anything else, since a guess would look like a record. */
export const flagToStore = (value: unknown): 0 | 1 | null =>
  typeof value === 'boolean' ? (value ? 1 : 0) : null;
export const storedFlag = (flag: 0 | 1 | null): boolean | null => (flag === null ? null : flag === 1);

export const normalizeMapItemType = (value: unknown, byDefault = 'pin'): string =>
  readWord(value, MAP_ITEM_TYPES, byDefault, 'Invalid map item type');

export const normalizeMapIconSize = (value: unknown): string =>
  readWord(value, MAP_ICON_SIZES, 'medium', 'Invalid map icon size');

export const normalizeMapMotionSpeed = (value: unknown, byDefault = 'person-medium'): string =>
  readWord(value, Object.keys(PACE_DURATION_MS), byDefault, 'Invalid map playback speed');

export function normalizeMapMotionDelay(value: unknown): number {
  const delay = readText(value) ? Math.round(Number(readText(value))) : 0;
  if (!(delay >= 0 && delay <= MAP_MOTION_MAX_DELAY_MS)) {
    throw new Error('Map playback delay must be between 0 and 300 seconds');
  }
  return delay;
}

export function isValidMapCoordinate(lat: unknown, lng: unknown): boolean {
  const [latitude, longitude] = [readNumber(lat), readNumber(lng)];
  return (
    latitude !== null &&
    longitude !== null &&
    Math.abs(latitude) <= MAX_LATITUDE &&
    Math.abs(longitude) <= 180
  );
}

/** The points of a path, given as a list or as its JSON. */
export function normalizeMapPathPoints(value: unknown): MapPoint[] {
  const points = readList(typeof value === 'string' ? parsePoints(value) : value).map(readRecord);
  if (points.length < 2 || points.length > MAP_PATH_MAX_POINTS) {
    throw new Error('Map paths require 2 to 200 points');
  }
  return points.map(({ lat, lng }) => {
    if (!isValidMapCoordinate(lat, lng)) throw new Error('Map path contains invalid coordinates');
    return { lat: Number(lat), lng: Number(lng) };
  });
}

function parsePoints(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch (cause) {
    throw new Error('Map path points are invalid', { cause });
  }
}

interface FieldOfView {
  readonly lat: number | null;
  readonly lng: number | null;
  readonly lat2: number | null;
  readonly lng2: number | null;
  /** As it was given or stored. */
  readonly angle: unknown;
}

/** The aperture in degrees. A new one is brought into the limits, a stored one must lie within them. */
export function validateMapFovState(
  { lat, lng, lat2, lng2, angle }: FieldOfView,
  { clamp }: { readonly clamp: boolean },
): number {
  if (!isValidMapCoordinate(lat, lng) || !isValidMapCoordinate(lat2, lng2)) {
    throw new Error('Field of view requires valid apex and centerline coordinates');
  }
  if (lat === lat2 && lng === lng2) {
    throw new Error('Field of view centerline coordinates must differ from the apex');
  }
  if (!readText(angle)) throw new Error('Field of view aperture is required');
  const degrees = readNumber(angle);
  if (degrees === null) throw new Error('Field of view aperture is invalid');
  const clamped = Math.min(MAP_FOV_MAX_DEG, Math.max(MAP_FOV_MIN_DEG, degrees));
  if (!clamp && clamped !== degrees) {
    throw new Error('Field of view aperture must be between 5 and 180 degrees');
  }
  return clamped;
}
