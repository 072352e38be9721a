import { readNumber } from '../values/read.ts';
import { clampLat, MAX_ZOOM, type MapView, MIN_ZOOM, normLng } from './projection.ts';

/** The part of the map that a lock freezes, and the size of its picture in layout pixels. */
export interface LockedMapView extends MapView {
  readonly width: number;
  readonly height: number;
}

export const MAX_LOCKED_MAP_DIMENSION = 4096;
const SMALLEST = { width: 320, height: 240 };
const DEFAULT = { width: 1360, height: 900 };

function sideOf(value: unknown, side: 'width' | 'height'): number {
  const pixels = Math.round(readNumber(value) ?? 0);
  return pixels >= SMALLEST[side] ? Math.min(pixels, MAX_LOCKED_MAP_DIMENSION) : DEFAULT[side];
}

/** The view of a lock request, or of a locked workspace. Null for one that isn't locked or has no place. */
export function getLockedMapExportView(
  given: { readonly locked: unknown } & { readonly [Member in keyof LockedMapView]?: unknown },
): LockedMapView | null {
  const [lat, lng, zoom] = [readNumber(given.lat), readNumber(given.lng), readNumber(given.zoom)];
  if (given.locked !== true || lat === null || lng === null || zoom === null) return null;
  const height = sideOf(given.height, 'height');
  return {
    lat: clampLat(lat),
    lng: normLng(lng),
    zoom: Math.round(Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom)) * 1000) / 1000,
    // Twice as wide as high, so that the picture fits a printed page.
    width: Math.min(MAX_LOCKED_MAP_DIMENSION, Math.max(sideOf(given.width, 'width'), 2 * height)),
    height,
  };
}
