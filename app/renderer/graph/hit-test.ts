import type { Point } from '../../src/shared/graph/geometry.ts';
import { lineOf } from './drawing/edge-lines.ts';
import type { NetworkEdge, NetworkNode } from './network.ts';
import { UNMOVED } from './viewport.ts';

const REACH = 4;
const EDGE_REACH = 8;
/** In pixels: a node can be hit even where it is drawn as a dot. */
const SMALLEST_REACH = 6;

const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

/** The node under a place in the world: the one on top, or the nearest one among small dots. */
export function nodeAt(nodes: readonly NetworkNode[], place: Point, scale: number): NetworkNode | undefined {
  const top = nodes.findLast((node) => distance(node, place) < node.radius + REACH);
  if (top) return top;
  let nearest: NetworkNode | undefined;
  let reach = SMALLEST_REACH / scale;
  for (const node of nodes) {
    const away = distance(node, place);
    if (away < reach) [nearest, reach] = [node, away];
  }
  return nearest;
}

/** The edge that passes nearest to a place in the world. */
export function edgeAt(edges: readonly NetworkEdge[], place: Point, scale: number): NetworkEdge | undefined {
  let nearest: NetworkEdge | undefined;
  let reach = Math.max(EDGE_REACH, SMALLEST_REACH / scale);
  for (const edge of edges) {
    const { from, to } = lineOf(edge, UNMOVED);
    const [across, down] = [to.x - from.x, to.y - from.y];
    const square = across * across + down * down;
    if (!square) continue;
    const share = ((place.x - from.x) * across + (place.y - from.y) * down) / square;
    const along = Math.min(1, Math.max(0, share));
    const away = distance({ x: from.x + along * across, y: from.y + along * down }, place);
    if (away < reach) [nearest, reach] = [edge, away];
  }
  return nearest;
}
