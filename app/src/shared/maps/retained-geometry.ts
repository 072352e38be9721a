import { isRecord, readNumber, readRecord } from '../values/read.ts';
import { type CaptureGeometry, captureGeometry } from './incident-map-scene.ts';
import { type LockedMapView, MAX_LOCKED_MAP_DIMENSION } from './locked-view.ts';
import { MAX_LATITUDE, MAX_ZOOM, MIN_ZOOM } from './projection.ts';

/** Which part of the map a stored picture shows, so that a place can be found in it. */
export interface RetainedMapGeometry extends CaptureGeometry {
  readonly view: LockedMapView;
}

export type RetainedDisplayGeometry =
  | { readonly supported: true; readonly reason: ''; readonly geometry: RetainedMapGeometry }
  | { readonly supported: false; readonly reason: string; readonly geometry: null };

interface PictureSize {
  readonly width: number;
  readonly height: number;
}

const SMALLEST_SIDE = 120;
const LARGEST_PICTURE_SIDE = 32_768;
/** Version 1 laid the map out in a frame of at least this size, and took a picture of its top left. */
const FIRST_FRAME = { width: 900, height: 640 };

const unsupported = (reason: string): RetainedDisplayGeometry => ({
  supported: false,
  reason: `${reason} Original snapshot bytes remain preserved.`,
  geometry: null,
});

/** Reads the geometry of a stored scene, and compares it with the size of the scene's picture. */
export function inspectRetainedGeometry(scene: unknown, picture: PictureSize): RetainedDisplayGeometry {
  const geometry = retainedGeometry(scene);
  if (!geometry) return unsupported('Retained map display geometry is unsupported or unavailable.');
  if (hasShapeOf(picture, geometry)) return { supported: true, reason: '', geometry };
  return unsupported('Retained map PNG dimensions do not match supported capture geometry.');
}

/** The picture may have any density, and be a pixel off for its rounding. */
function hasShapeOf(
  { width, height }: PictureSize,
  { captureWidth, captureHeight }: CaptureGeometry,
): boolean {
  const slack = 2 * (captureWidth + captureHeight);
  return (
    Math.max(width, height) <= LARGEST_PICTURE_SIDE &&
    Math.abs(width * captureHeight - height * captureWidth) <= slack
  );
}

function retainedGeometry(scene: unknown): RetainedMapGeometry | null {
  if (!isRecord(scene) || scene.version !== 3) return null;
  const view = readView(readRecord(scene.lockedView));
  if (!view) return null;
  const current = captureGeometry(view);
  const { captureGeometryVersion: version = 1 } = scene;
  if (version === 1) {
    const frameWidth = Math.max(FIRST_FRAME.width, view.width);
    return { ...current, view, frameWidth, frameHeight: Math.max(FIRST_FRAME.height, view.height) };
  }
  const stored = readRecord(scene.captureGeometry);
  const isCurrent =
    version === 2 && Object.entries(current).every(([side, pixels]) => stored[side] === pixels);
  return isCurrent ? { ...current, view } : null;
}

function readView(given: Readonly<Record<string, unknown>>): LockedMapView | null {
  const [lat, lng, zoom] = [readNumber(given.lat), readNumber(given.lng), readNumber(given.zoom)];
  const [width, height] = [readNumber(given.width), readNumber(given.height)];
  const isSide = (side: number | null): side is number =>
    Number.isInteger(side) && Number(side) >= SMALLEST_SIDE && Number(side) <= MAX_LOCKED_MAP_DIMENSION;
  if (lat === null || lng === null || zoom === null || !isSide(width) || !isSide(height)) return null;
  const isOnMap =
    Math.abs(lat) <= MAX_LATITUDE && Math.abs(lng) <= 180 && zoom >= MIN_ZOOM && zoom <= MAX_ZOOM;
  return isOnMap ? { lat, lng, zoom, width, height } : null;
}
