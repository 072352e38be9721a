import { isolateDirection } from '../reports/html.ts';
import type { Point } from './geometry.ts';

/** In eighths of a turn from the right, clockwise. */
const ARROWS = ['→', '↘', '↓', '↙', '←', '↖', '↑', '↗'];

/** What an added link says, with an arrow towards its target: two people may be linked both ways. */
export function labelWithArrow(label: string, from: Point, to: Point): string {
  const eighth = (Math.round(Math.atan2(to.y - from.y, to.x - from.x) / (Math.PI / 4)) + 8) % 8;
  const text = isolateDirection(label);
  return eighth > 2 && eighth < 6 ? `${ARROWS[eighth]} ${text}` : `${text} ${ARROWS[eighth]}`;
}

const STEP = 2;

/**
 * The corners of the arrowhead of an added link, the tip first. It stands where the line, followed back from its
 * target, comes out from under the target and its caption; null if the line has no room for it.
 */
export function arrowheadOn(
  pointAt: (share: number) => Point,
  { size, isCovered }: { readonly size: number; readonly isCovered: (point: Point) => boolean },
): readonly [Point, Point, Point] | null {
  const [from, to] = [pointAt(0), pointAt(1)];
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  for (let behind = STEP; behind + size < length; behind += STEP) {
    const tip = pointAt(1 - behind / length);
    if (isCovered(tip)) continue;
    const tail = pointAt(1 - (behind + size) / length);
    const [x, y] = [(tip.y - tail.y) * 0.45, (tail.x - tip.x) * 0.45];
    return [tip, { x: tail.x + x, y: tail.y + y }, { x: tail.x - x, y: tail.y - y }];
  }
  return null;
}
