import type { MapPoint } from '../cases/map-records.ts';

/** The Web Mercator projection of all map views. At zoom z, the world is a square of 256 × 2^z pixels. */

export interface MapView extends MapPoint {
  readonly zoom: number;
}

export interface PixelPoint {
  readonly x: number;
  readonly y: number;
}

export const MIN_ZOOM = 2;
export const MAX_ZOOM = 19;
/** The latitude at which the square world ends. */
export const MAX_LATITUDE = 85.05112878;

const TILE_SIZE = 256;
const EARTH_RADIUS_M = 6_371_000;

const radians = (degrees: number): number => (degrees * Math.PI) / 180;

export const worldWidth = (zoom: number): number => TILE_SIZE * 2 ** zoom;

export const clampLat = (lat: number): number => Math.min(MAX_LATITUDE, Math.max(-MAX_LATITUDE, lat));

/** Wraps a longitude into -180 to 180, both included. */
export function normLng(lng: number): number {
  const turned = lng % 360;
  if (turned > 180) return turned - 360;
  return turned < -180 ? turned + 360 : turned;
}

/** The position in world pixels. */
export function project(lat: number, lng: number, zoom: number): PixelPoint {
  const sine = Math.sin(radians(clampLat(lat)));
  return {
    x: ((normLng(lng) + 180) / 360) * worldWidth(zoom),
    y: (0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI)) * worldWidth(zoom),
  };
}

export function unproject(x: number, y: number, zoom: number): MapPoint {
  const lat = Math.atan(Math.sinh(Math.PI - (2 * Math.PI * y) / worldWidth(zoom)));
  return { lat: clampLat((lat * 180) / Math.PI), lng: normLng((x / worldWidth(zoom)) * 360 - 180) };
}

export function wrapWorldX(x: number, zoom: number): number {
  const width = worldWidth(zoom);
  return ((x % width) + width) % width;
}

/** The way from one world x to another, across the antimeridian where that is shorter. */
export function shortestWorldDelta(startX: number, endX: number, zoom: number): number {
  const width = worldWidth(zoom);
  const delta = endX - startX;
  if (delta > width / 2) return delta - width;
  return delta < -width / 2 ? delta + width : delta;
}

/**
 * Returns the position of a point in a frame of this size around the view's centre. Of a point's copies to the left and
 * right of the antimeridian, it takes the one nearest to the centre, which is where the basemap shows it.
 */
export function frameProjection(
  view: MapView,
  width: number,
  height: number,
): (point: MapPoint) => PixelPoint {
  const centre = project(view.lat, view.lng, view.zoom);
  return ({ lat, lng }) => {
    const { x, y } = project(lat, lng, view.zoom);
    return {
      x: width / 2 + shortestWorldDelta(centre.x, x, view.zoom),
      y: height / 2 + y - centre.y,
    };
  };
}

/** The great-circle distance. */
export function metersBetweenLatLng(a: MapPoint, b: MapPoint): number {
  const half = (from: number, to: number) => Math.sin(radians(to - from) / 2) ** 2;
  const chord = half(a.lat, b.lat) + Math.cos(radians(a.lat)) * Math.cos(radians(b.lat)) * half(a.lng, b.lng);
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(chord)));
}
