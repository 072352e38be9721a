import type { MapItem } from '../cases/map-records.ts';
import type { MapFrame } from './map-frame.ts';
import { type MapItemType, ofItemType } from './map-items.ts';
import { type MapScene, markerSizeOf, placeOf } from './map-scene.ts';
import { getMarker } from './markers.ts';
import type { PixelPoint } from './projection.ts';
import { boxOnScreen, circleOnScreen, distanceBetween, lineOnScreen, sectorOnScreen } from './shapes.ts';

/** How far from a line the pointer may be, in pixels. */
const NEAR_PATH = 10;
const NEAR_ARROW = 12;
const NEAR_OUTLINE = 10;
const NEAR_HANDLE = 14;

type IsHit = (item: MapItem, at: PixelPoint, scene: MapScene) => boolean;

const isOnNote: IsHit = (item, at, { frame }) => {
  const { x, y } = frame.toScreen(item);
  return Math.abs(at.x - x) <= 75 && at.y <= y && at.y >= y - 74;
};

/** Around the icon's middle: some stand with their foot on the point. */
const isOnPin: IsHit = (item, at, scene) => {
  const { x, y } = scene.frame.toScreen(placeOf(item, scene));
  const size = markerSizeOf(item, scene);
  const middle = { x, y: y - (getMarker(item.iconKey).anchorY - 0.5) * size };
  return distanceBetween(middle, at) <= Math.max(20, size / 2 + 6);
};

/** Where the name of a pin stands, unless it had to make room for others. */
const isOnPinLabel: IsHit = (item, at, scene) => {
  const { x, y } = scene.frame.toScreen(placeOf(item, scene));
  return Math.abs(at.x - x) <= 60 && at.y <= y + 4 && at.y >= y - 92;
};

const isInSector: IsHit = (item, at, { frame }) => {
  const sector = sectorOnScreen(item, frame);
  if (!sector || distanceBetween(at, sector.apex) > sector.radius) return false;
  const turn = Math.atan2(at.y - sector.apex.y, at.x - sector.apex.x) - sector.heading;
  return Math.cos(turn) >= Math.cos(sector.half);
};

const isNearLine = (points: readonly PixelPoint[], at: PixelPoint, tolerance: number): boolean =>
  points.some((point, index) => {
    const next = points[index + 1];
    return next !== undefined && distanceToSegment(at, point, next) <= tolerance;
  });

const isOnBoxOutline: IsHit = (item, at, { frame }) => {
  const corners = boxOnScreen(item, frame);
  return isNearLine([...corners, ...corners.slice(0, 1)], at, NEAR_OUTLINE);
};

const isOnCircleOutline: IsHit = (item, at, { frame }) => {
  const { centre, radius } = circleOnScreen(item, frame);
  return Math.abs(distanceBetween(centre, at) - radius) <= NEAR_OUTLINE;
};

/** What is tried first lies on top, or is harder to hit. */
const HITS: Readonly<Record<MapItemType, IsHit>> = {
  text: isOnNote,
  pin: isOnPin,
  fov: isInSector,
  arrow: (item, at, { frame }) => isNearLine(lineOnScreen(item, frame), at, NEAR_ARROW),
  path: (item, at, { frame }) => isNearLine(lineOnScreen(item, frame), at, NEAR_PATH),
  rect: isOnBoxOutline,
  circle: isOnCircleOutline,
};

/**
 * The item that a press at this place means. Of several alike, the newest. `labelledId` is that of the item whose label
 * is drawn here.
 */
export function findMapInteractiveItemAtPoint(
  at: PixelPoint,
  scene: MapScene,
  labelledId?: number,
): MapItem | undefined {
  const { items } = scene;
  const find = (type: string, isHit: IsHit) =>
    items.findLast((item) => item.type === type && isHit(item, at, scene));
  for (const [type, isHit] of Object.entries(HITS)) {
    const hit = find(type, isHit);
    if (hit) return hit;
  }
  return items.find(({ id }) => id === labelledId) ?? find('pin', isOnPinLabel);
}

/** The newest path within this distance. */
export const findMapPathAtPoint = (
  at: PixelPoint,
  { frame, items }: MapScene,
  tolerance: number,
): MapItem | undefined =>
  items.findLast((item) => item.type === 'path' && isNearLine(lineOnScreen(item, frame), at, tolerance));

/** What a shape's handle moves: its first point, its second point, or its outline. */
export type HandleEnd = 'start' | 'end' | 'radius';

export interface Handle {
  readonly end: HandleEnd;
  readonly at: PixelPoint;
}

type ListHandles = (item: MapItem, frame: MapFrame) => readonly Handle[];

const noHandles: ListHandles = () => [];

const handlesAtEnds: ListHandles = (item, frame) => {
  const [start, end] = lineOnScreen(item, frame) as [PixelPoint, PixelPoint];
  return [
    { end: 'start', at: start },
    { end: 'end', at: end },
  ];
};

const HANDLES: Readonly<Record<MapItemType, ListHandles>> = {
  text: noHandles,
  pin: noHandles,
  path: noHandles,
  fov: handlesAtEnds,
  arrow: handlesAtEnds,
  rect: handlesAtEnds,
  circle(item, frame) {
    const { centre, radius } = circleOnScreen(item, frame);
    return [{ end: 'radius', at: { x: centre.x + radius, y: centre.y } }];
  },
};

/** The handles with which a selected shape is changed. */
export const handlesOf = (item: MapItem, { frame }: MapScene): readonly Handle[] =>
  ofItemType(HANDLES, item.type)?.(item, frame) ?? [];

export const findHandleAtPoint = (at: PixelPoint, item: MapItem, scene: MapScene): Handle | undefined =>
  handlesOf(item, scene).find((handle) => distanceBetween(handle.at, at) <= NEAR_HANDLE);

function distanceToSegment(at: PixelPoint, from: PixelPoint, to: PixelPoint): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const length = dx * dx + dy * dy;
  const share = length && Math.min(1, Math.max(0, ((at.x - from.x) * dx + (at.y - from.y) * dy) / length));
  return distanceBetween(at, { x: from.x + share * dx, y: from.y + share * dy });
}
