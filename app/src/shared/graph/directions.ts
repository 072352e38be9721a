import { type Box, isInBox, type Line, type Point } from './geometry.ts';

/** In eighths of a turn from the right, clockwise. */
const ARROWS = ['→', '↘', '↓', '↙', '←', '↖', '↑', '↗'];

/** What an added link says, with an arrow towards its target: two people may be linked both ways. */
export function labelWithArrow(label: string, { from, to }: Line): string {
  const eighth = (Math.round(Math.atan2(to.y - from.y, to.x - from.x) / (Math.PI / 4)) + 8) % 8;
  return eighth > 2 && eighth < 6 ? `${ARROWS[eighth]} ${label}` : `${label} ${ARROWS[eighth]}`;
}

const STEP = 2;

interface Target {
  readonly middle: Point;
  readonly radius: number;
  /** The caption below the disc, if it has one. */
  readonly caption: Box | undefined;
}

/**
 * The corners of the arrowhead of an added link, the tip first. It stands where the line, followed back from its
 * target, comes out from under the target's disc and caption; null if the line has no room for it.
 */
export function arrowheadOn(
  pointAt: (share: number) => Point,
  { middle, radius, caption }: Target,
  size: number,
): readonly [Point, Point, Point] | null {
  const isCovered = (point: Point) =>
    Math.hypot(point.x - middle.x, point.y - middle.y) < radius ||
    Boolean(caption && isInBox(point, caption));
  const from = pointAt(0);
  const length = Math.hypot(middle.x - from.x, middle.y - from.y);
  for (let behind = STEP; behind + size < length; behind += STEP) {
    const tip = pointAt(1 - behind / length);
    const before = pointAt(1 - (behind + STEP) / length);
    const way = size / Math.hypot(before.x - tip.x, before.y - tip.y);
    const [x, y] = [(before.x - tip.x) * way, (before.y - tip.y) * way];
    const tail = { x: tip.x + x, y: tip.y + y };
    if (isCovered(tip) || isCovered(tail)) continue;
    return [tip, { x: tail.x - y / 2, y: tail.y + x / 2 }, { x: tail.x + y / 2, y: tail.y - x / 2 }];
  }
  return null;
}
