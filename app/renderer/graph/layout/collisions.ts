import { NODE_HEIGHT, NODE_WIDTH } from '../../../src/shared/graph/captions.ts';
import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { NetworkNode } from '../network.ts';
import { findNearby, forNearPairs } from './nearby.ts';
import { moveTo } from './rings.ts';

/** What a node needs around its disc. */
const MARGIN = 22;
/** More than two nodes need, since they move while the pairs are visited. */
const REACH = 150;
/** Spreads the directions in which nodes at the same place are pushed apart. */
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5));

interface Options {
  readonly padding: number;
  readonly passes: number;
}

/** Pushes overlapping nodes apart, and returns whether some still were. Obstacles and pinned nodes stay where they are. */
export function separate(
  nodes: readonly NetworkNode[],
  obstacles: readonly NetworkNode[],
  { padding, passes }: Options,
): boolean {
  const moving = nodes.filter(({ isPinned }) => !isPinned);
  const obstaclesNear = findNearby(obstacles, REACH);
  let coincidences = 0;
  let hasOverlaps = true;

  /** How far the node must move to be clear of the other; null when it is. */
  function wayOut(node: NetworkNode, other: NetworkNode): Point | null {
    const needed = node.radius + other.radius + 2 * MARGIN + padding;
    const x = node.x - other.x;
    const y = node.y - other.y;
    if (x * x + y * y >= needed * needed) return null; // So it is for most pairs.
    const distance = Math.hypot(x, y);
    if (distance >= 0.01)
      return { x: (x / distance) * (needed - distance), y: (y / distance) * (needed - distance) };
    coincidences += 1;
    const angle = coincidences * GOLDEN_ANGLE;
    return { x: Math.cos(angle) * needed, y: Math.sin(angle) * needed };
  }
  function shift(node: NetworkNode, way: Point | null, share: number): void {
    if (way) moveTo(node, node.x + way.x * share, node.y + way.y * share);
    hasOverlaps ||= way !== null;
  }

  for (let pass = 0; pass < passes && hasOverlaps; pass++) {
    hasOverlaps = false;
    forNearPairs(moving, REACH, (one, other) => {
      const way = wayOut(one, other);
      shift(one, way, 0.5);
      shift(other, way, -0.5);
    });
    for (const node of moving) {
      for (const obstacle of obstaclesNear(node)) shift(node, wayOut(node, obstacle), 1);
    }
  }
  return hasOverlaps;
}

/**
 * Pushes the nodes of a small network so far apart that each has room for its caption, also on paper. One pass; returns
 * whether some had less. They are pushed further by the slack, since others push them back.
 */
export function separateCaptions(
  nodes: readonly NetworkNode[],
  moving: ReadonlySet<NetworkNode>,
  slack: number,
): boolean {
  let hasOverlaps = false;
  for (let index = 0; index < nodes.length; index++) {
    const one = nodes[index] as NetworkNode;
    for (let next = index + 1; next < nodes.length; next++) {
      const other = nodes[next] as NetworkNode;
      const across = other.x - one.x;
      const down = other.y - one.y;
      const missing = { x: NODE_WIDTH + slack - Math.abs(across), y: NODE_HEIGHT + slack - Math.abs(down) };
      if (missing.x <= 0 || missing.y <= 0) continue; // So it is for most pairs.
      const movers = Number(moving.has(one)) + Number(moving.has(other));
      if (!movers) continue;
      hasOverlaps ||= Math.min(missing.x, missing.y) > slack;
      // Along the shorter way, and only across or down.
      const isAcross = missing.x / NODE_WIDTH < missing.y / NODE_HEIGHT;
      const x = isAcross ? (missing.x / movers) * (across < 0 ? -1 : 1) : 0;
      const y = isAcross ? 0 : (missing.y / movers) * (down < 0 ? -1 : 1);
      if (moving.has(one)) moveTo(one, one.x - x, one.y - y);
      if (moving.has(other)) moveTo(other, other.x + x, other.y + y);
    }
  }
  return hasOverlaps;
}
