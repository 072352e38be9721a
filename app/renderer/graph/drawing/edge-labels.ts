import { type Box, type Line, type Point, runsThrough } from '../../../src/shared/graph/geometry.ts';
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
/** Along the edge, the places nearest to its middle first, then those between them. */
const FRACTIONS = [0.5, 0.42, 0.58, 0.34, 0.66, 0.26, 0.74, 0.46, 0.54, 0.38, 0.62, 0.3, 0.7, 0.22, 0.78];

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
      if (edges.some((other) => other.pair !== pair && runsThrough(other, box))) continue;
      room.take(box);
      return [{ text, at: { x, y }, box }];
    }
    return [];
  });
}
