import type { Box, Point } from '../../../src/shared/graph/geometry.ts';
import type { TakenRoom } from '../../../src/shared/taken-room.ts';
import type { Size } from '../viewport.ts';

interface LabelledEdge {
  readonly text: string;
  readonly from: Point;
  readonly to: Point;
}

interface EdgeLabel {
  readonly text: string;
  readonly at: Point;
  readonly box: Box;
}

const HEIGHT = 17;
const SMALLEST_WIDTH = 22;
const PADDING = 10;
/** Beside the edge, never on it; nearer places first, and then those nearer to its middle. */
const OFFSETS = [-11, 11, -25, 25, -39, 39, -53, 53];
const FRACTIONS = [0.5, 0.38, 0.62, 0.26, 0.74];

const isInside = ({ left, right, top, bottom }: Box, { width, height }: Size): boolean =>
  left >= 0 && top >= 0 && right <= width && bottom <= height;

/** Places each label beside its edge where there is room. One without room is left out. */
export function placeEdgeLabels(
  edges: readonly LabelledEdge[],
  measure: (text: string) => number,
  room: TakenRoom,
  canvas: Size,
): readonly EdgeLabel[] {
  return edges.flatMap(({ text, from, to }) => {
    const [across, down] = [to.x - from.x, to.y - from.y];
    const length = Math.hypot(across, down);
    if (!text || !(length >= 1)) return [];
    const halfWidth = (Math.max(SMALLEST_WIDTH, measure(text)) + PADDING) / 2;
    for (const offset of OFFSETS) {
      for (const fraction of FRACTIONS) {
        const x = from.x + across * fraction - (down / length) * offset;
        const y = from.y + down * fraction + (across / length) * offset;
        const box = {
          left: x - halfWidth,
          right: x + halfWidth,
          top: y - HEIGHT / 2,
          bottom: y + HEIGHT / 2,
        };
        if (!isInside(box, canvas) || !room.isFree(box)) continue;
        room.take(box);
        return [{ text, at: { x, y }, box }];
      }
    }
    return [];
  });
}
