import { type Box, boxesOverlap, type Line, type Point } from '../../../src/shared/graph/geometry.ts';
import type { TakenRoom } from '../../../src/shared/taken-room.ts';
import { isInside, type Size } from '../viewport.ts';

interface LabelledEdge extends Line {
  readonly text: string;
  /** The two nodes that it joins, whichever way it leads. */
  readonly pair: string;
}

interface EdgeLabel {
  readonly text: string;
  readonly at: Point;
  readonly box: Box;
}

const HEIGHT = 17;
const SMALLEST_WIDTH = 22;
const PADDING = 10;
/** Along the edge, the places nearest to its middle first. */
const FRACTIONS = [0.5, 0.42, 0.58, 0.34, 0.66, 0.26, 0.74];

/** Whether the line runs through the box. */
function crosses({ from, to }: Line, box: Box): boolean {
  const around = {
    left: Math.min(from.x, to.x),
    right: Math.max(from.x, to.x),
    top: Math.min(from.y, to.y),
    bottom: Math.max(from.y, to.y),
  };
  if (!boxesOverlap(around, box)) return false;
  const sideOf = (x: number, y: number) =>
    Math.sign((to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x));
  const { left, right, top, bottom } = box;
  const sides = [sideOf(left, top), sideOf(right, top), sideOf(left, bottom), sideOf(right, bottom)];
  return new Set(sides).size > 1;
}

/**
 * Places each label on its edge, where there is room and no other named edge runs: it would seem to be about that one.
 * A label without such a place is left out.
 */
export function placeEdgeLabels(
  edges: readonly LabelledEdge[],
  measure: (text: string) => number,
  room: TakenRoom,
  canvas: Size,
): readonly EdgeLabel[] {
  return edges.flatMap(({ text, from, to, pair }) => {
    const [across, down] = [to.x - from.x, to.y - from.y];
    if (!text || !(Math.hypot(across, down) >= 1)) return [];
    const halfWidth = (Math.max(SMALLEST_WIDTH, measure(text)) + PADDING) / 2;
    for (const fraction of FRACTIONS) {
      const [x, y] = [from.x + across * fraction, from.y + down * fraction];
      const box = { left: x - halfWidth, right: x + halfWidth, top: y - HEIGHT / 2, bottom: y + HEIGHT / 2 };
      if (!isInside(box, canvas) || !room.isFree(box)) continue;
      if (edges.some((other) => other.pair !== pair && crosses(other, box))) continue;
      room.take(box);
      return [{ text, at: { x, y }, box }];
    }
    return [];
  });
}
