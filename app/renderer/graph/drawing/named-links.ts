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
  /** The links of others that the node's text covers. */
  listBehind(text: Box, node: NetworkNode): readonly NetworkEdge[];
}

/** In pixels. The box of a whole link may hold half of the canvas. */
const PIECE = 60;

interface Piece extends Box, Line {
  readonly edge: NetworkEdge;
}

export function findNamedLinks(
  edges: readonly NetworkEdge[],
  view: Viewport,
  { width, height }: Size,
): NamedLinks {
  const canvas = { left: 0, right: width, top: 0, bottom: height };
  const ends = new Set(edges.flatMap(({ source, target }) => [source, target]));
  const pieces = createTakenRoom<Piece>();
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
      if (boxesOverlap(box, canvas)) pieces.take({ ...box, ...piece, edge });
    }
  }
  const isBehind = (piece: Piece, text: Box, node: NetworkNode): boolean =>
    piece.edge.source !== node && piece.edge.target !== node && runsThrough(piece, text);
  return {
    isEnd: (node) => ends.has(node),
    runBehind: (text, node) => pieces.findAt(text, (piece) => isBehind(piece, text, node)) !== undefined,
    listBehind(text, node) {
      const found = new Set<NetworkEdge>();
      pieces.findAt(text, (piece) => {
        if (isBehind(piece, text, node)) found.add(piece.edge);
        return false; // Goes on to the next piece.
      });
      return [...found];
    },
  };
}
