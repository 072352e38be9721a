import type { Point } from '../../src/shared/graph/geometry.ts';
import type { NetworkEdge, NetworkNode } from './network.ts';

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

/** The first edge that passes near a place in the world. */
export const edgeAt = (edges: readonly NetworkEdge[], place: Point, scale: number): NetworkEdge | undefined =>
  edges.find(({ source, target }) => {
    const [across, down] = [target.x - source.x, target.y - source.y];
    const square = across * across + down * down;
    if (!square) return false;
    const share = ((place.x - source.x) * across + (place.y - source.y) * down) / square;
    const along = Math.min(1, Math.max(0, share));
    const foot = { x: source.x + along * across, y: source.y + along * down };
    return distance(foot, place) < Math.max(EDGE_REACH, SMALLEST_REACH / scale);
  });
