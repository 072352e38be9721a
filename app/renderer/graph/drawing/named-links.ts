import { type Box, boxesOverlap, type Line, runsThrough } from '../../../src/shared/graph/geometry.ts';
import { createTakenRoom } from '../../../src/shared/taken-room.ts';
import type { NetworkEdge, NetworkNode } from '../network.ts';
import { boxAround, type Size, type Viewport } from '../viewport.ts';
import { lineOf } from './edge-lines.ts';

/** The edges that say who did what to whom. */
export interface NamedLinks {
  isEnd(node: NetworkNode): boolean;
  /** Whether the node's text covers a link of others, which would seem to end there: at the wrong person. */
  runBehind(text: Box, node: NetworkNode): boolean;
}

/** In pixels. The box of a whole link may hold half of the canvas. */
const PIECE = 60;

export function findNamedLinks(
  edges: readonly NetworkEdge[],
  view: Viewport,
  { width, height }: Size,
): NamedLinks {
  const canvas = { left: 0, right: width, top: 0, bottom: height };
  const ends = new Set(edges.flatMap(({ source, target }) => [source, target]));
  const pieces = createTakenRoom<Box & Line & Pick<NetworkEdge, 'source' | 'target'>>();
  for (const edge of edges) {
    const { from, to } = lineOf(edge, view);
    const [across, down] = [to.x - from.x, to.y - from.y];
    const count = Math.ceil(Math.hypot(across, down) / PIECE);
    const pointAt = (index: number) => ({
      x: from.x + (across * index) / count,
      y: from.y + (down * index) / count,
    });
    for (let index = 0; index < count; index++) {
      const piece = { from: pointAt(index), to: pointAt(index + 1) };
      const box = boxAround([piece.from, piece.to]);
      if (boxesOverlap(box, canvas))
        pieces.take({ ...box, ...piece, source: edge.source, target: edge.target });
    }
  }
  return {
    isEnd: (node) => ends.has(node),
    runBehind(text, node) {
      const isMeant = (piece: Line & Pick<NetworkEdge, 'source' | 'target'>) =>
        piece.source !== node && piece.target !== node && runsThrough(piece, text);
      return pieces.findAt(text, isMeant) !== undefined;
    },
  };
}
