/**
 * Finds a place in a locked map's picture at which an item can certainly be seen, for its close-up. The picture is only a
 * part of the map, and an item may reach into it with no more than a gap of its outline or a clear corner of its icon.
 */
import type { MapItem } from '../../../shared/cases/map-records.ts';
import type { MapFrame } from '../../../shared/maps/map-frame.ts';
import { ofItemType } from '../../../shared/maps/map-items.ts';
import { isMarker, type MapScene, markerSizeOf, type ShapeType } from '../../../shared/maps/map-scene.ts';
import { getDirectionArrowSize, getMarker } from '../../../shared/maps/markers.ts';
import type { PixelPoint } from '../../../shared/maps/projection.ts';
import {
  boxOnScreen,
  circleOnScreen,
  distanceBetween,
  lineOnScreen,
  type Sector,
  sectorOnScreen,
} from '../../../shared/maps/shapes.ts';

/** The part of the frame that is in the picture, from its top left. */
export interface Region {
  readonly width: number;
  readonly height: number;
}

/** `unproven`: something of the item lies in the region, but perhaps nothing that was drawn. Null: nothing does. */
export type VisibleItemPoint = PixelPoint | 'unproven' | null;

/** The widths of the drawn lines, and a little more. */
const PATH_STROKE = 5;
const ARROW_STROKE = 4;
const OUTLINE_BAND = 2;
const [END_DOT, INNER_DOT] = [5, 4];
const ROUNDING = 1e-7;

type FindPoint = (item: MapItem, frame: MapFrame, region: Region) => VisibleItemPoint;

const SHAPES: Readonly<Record<ShapeType, FindPoint>> = {
  circle(item, frame, region) {
    const { centre, radius } = circleOnScreen(item, frame);
    return diskPoint(centre, radius, region) ?? unprovenIf(diskPoint(centre, radius + OUTLINE_BAND, region));
  },
  rect(item, frame, region) {
    const corners = boxOnScreen(item, frame);
    return polygonPoint(corners, region) ?? unprovenIf(polygonPoint(corners, region, OUTLINE_BAND));
  },
  path: (item, frame, region) => pathPoint(lineOnScreen(item, frame), region),
  arrow: arrowPoint,
  fov: fieldOfViewPoint,
};

export function visibleMapItemPoint(item: MapItem, scene: MapScene, region: Region): VisibleItemPoint {
  if (isMarker(item)) return markerPoint(item, scene, region);
  const find = ofItemType(SHAPES, item.type);
  return find ? find(item, scene.frame, region) : 'unproven';
}

const unprovenIf = (touches: unknown): VisibleItemPoint => (touches ? 'unproven' : null);

const isIn = ({ x, y }: PixelPoint, { width, height }: Region): boolean =>
  x >= 0 && x <= width && y >= 0 && y <= height;

/** An icon has clear corners, so it counts only as a whole. */
function markerPoint(item: MapItem, scene: MapScene, region: Region): VisibleItemPoint {
  const size = markerSizeOf(item, scene);
  const { x, y } = scene.frame.toScreen(item);
  const top = y - size * getMarker(item.type === 'text' ? 'note' : item.iconKey).anchorY;
  const [left, right, bottom] = [x - size / 2, x + size / 2, top + size];
  const corners = [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ];
  const point = polygonPoint(corners, region);
  return point && corners.every((corner) => isIn(corner, region)) ? point : unprovenIf(point);
}

function pathPoint(points: readonly PixelPoint[], region: Region): VisibleItemPoint {
  for (const [index, end] of points.entries()) {
    const start = points[index - 1];
    const found = start && linePoint(start, end, PATH_STROKE, region);
    if (found) return found;
  }
  for (const [index, point] of points.entries()) {
    const isEnd = index === 0 || index === points.length - 1;
    const found = diskPoint(point, isEnd ? END_DOT : INNER_DOT, region);
    if (found) return found;
  }
  return null;
}

function arrowPoint(item: MapItem, frame: MapFrame, region: Region): VisibleItemPoint {
  const [start, end] = lineOnScreen(item, frame) as [PixelPoint, PixelPoint];
  const headReach = getDirectionArrowSize(frame.view.zoom) / Math.SQRT2; // However it is turned.
  return linePoint(start, end, ARROW_STROKE, region) ?? unprovenIf(diskPoint(end, headReach, region));
}

function fieldOfViewPoint(item: MapItem, frame: MapFrame, region: Region): VisibleItemPoint {
  const sector = sectorOnScreen(item, frame);
  if (!sector) return null;
  const larger = { ...sector, radius: sector.radius + OUTLINE_BAND };
  return (
    sectorPoint(sector, region) ??
    unprovenIf(
      sectorPoint(larger, region) ??
        sidesOf(sector).some((side) => linePoint(sector.apex, side, 2 * OUTLINE_BAND, region)),
    )
  );
}

/** The part of a line in the region grown by `margin`. */
function clipSegment(
  from: PixelPoint,
  to: PixelPoint,
  { width, height }: Region,
  margin = 0,
): readonly [PixelPoint, PixelPoint] | null {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  let [low, high] = [0, 1];
  for (const [step, room] of [
    [-dx, from.x + margin],
    [dx, width + margin - from.x],
    [-dy, from.y + margin],
    [dy, height + margin - from.y],
  ] as const) {
    if (step < 0) low = Math.max(low, room / step);
    else if (step > 0) high = Math.min(high, room / step);
    else if (room < 0) return null;
  }
  const at = (share: number) => ({ x: from.x + dx * share, y: from.y + dy * share });
  return low > high ? null : [at(low), at(high)];
}

/** The line's middle must enter the region: its width alone may be a round end or a gap. */
function linePoint(from: PixelPoint, to: PixelPoint, stroke: number, region: Region): VisibleItemPoint {
  const inside = clipSegment(from, to, region);
  return inside ? meanOf(inside) : unprovenIf(clipSegment(from, to, region, stroke / 2));
}

const meanOf = (points: readonly PixelPoint[]): PixelPoint => ({
  x: points.reduce((sum, { x }) => sum + x, 0) / points.length,
  y: points.reduce((sum, { y }) => sum + y, 0) / points.length,
});

/** The middle of what lies in the region of a polygon without dents. */
function polygonPoint(
  polygon: readonly PixelPoint[],
  { width, height }: Region,
  margin = 0,
): PixelPoint | null {
  let left = polygon;
  for (const [axis, limit, sign] of [
    ['x', -margin, 1],
    ['x', width + margin, -1],
    ['y', -margin, 1],
    ['y', height + margin, -1],
  ] as const) {
    const room = (point: PixelPoint) => sign * (point[axis] - limit);
    left = left.flatMap((from, index) => {
      const to = left[(index + 1) % left.length] ?? from;
      const kept = room(from) >= 0 ? [from] : [];
      if (room(from) >= 0 === room(to) >= 0) return kept;
      const share = room(from) / (room(from) - room(to));
      return [...kept, { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }];
    });
  }
  return left.length ? meanOf(left) : null;
}

function diskPoint(centre: PixelPoint, radius: number, { width, height }: Region): PixelPoint | null {
  const nearest = {
    x: Math.min(width, Math.max(0, centre.x)),
    y: Math.min(height, Math.max(0, centre.y)),
  };
  return (
    [{ x: width / 2, y: height / 2 }, nearest].find((at) => distanceBetween(at, centre) <= radius) ?? null
  );
}

const alongFrom = ({ apex, radius }: Sector, heading: number): PixelPoint => ({
  x: apex.x + radius * Math.cos(heading),
  y: apex.y + radius * Math.sin(heading),
});

const sidesOf = (sector: Sector): readonly PixelPoint[] =>
  [-sector.half, sector.half].map((turn) => alongFrom(sector, sector.heading + turn));

/** The middle of those places among the likely ones that lie in both the sector and the region. */
function sectorPoint(sector: Sector, region: Region): PixelPoint | null {
  const { apex, aim, radius, heading, half } = sector;
  const { width, height } = region;
  const candidates = [
    apex,
    meanOf([apex, aim]),
    { x: width / 2, y: height / 2 },
    { x: 0, y: 0 },
    { x: width, y: 0 },
    { x: width, y: height },
    { x: 0, y: height },
    ...sidesOf(sector).flatMap((side) => {
      const inside = clipSegment(apex, side, region);
      return inside ? [meanOf(inside)] : [];
    }),
    ...[0, width].flatMap((x) => chord(x - apex.x, radius).map((dy) => ({ x, y: apex.y + dy }))),
    ...[0, height].flatMap((y) => chord(y - apex.y, radius).map((dx) => ({ x: apex.x + dx, y }))),
  ];
  const found = candidates.filter((at) => {
    const turn = Math.atan2(at.y - apex.y, at.x - apex.x) - heading;
    const isWithin =
      Math.abs(Math.atan2(Math.sin(turn), Math.cos(turn))) <= half + ROUNDING &&
      distanceBetween(at, apex) <= radius + ROUNDING;
    return isWithin && isIn(at, region);
  });
  return found.length ? meanOf(found) : null;
}

/** Where a circle meets a line at this distance from its centre. */
function chord(distance: number, radius: number): readonly number[] {
  const square = radius ** 2 - distance ** 2;
  return square >= 0 ? [-Math.sqrt(square), Math.sqrt(square)] : [];
}
