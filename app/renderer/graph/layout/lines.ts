import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { NetworkEdge, NetworkNode } from '../network.ts';
import { separate, separateCaptions } from './collisions.ts';
import { moveTo } from './rings.ts';

/** What is kept clear of lines: a circle below the node's middle that is larger than its disc by a margin. */
interface Room {
  readonly below: number;
  readonly margin: number;
}
const WITH_CAPTION: Room = { below: 15, margin: 46 };
const DISC_ALONE: Room = { below: 0, margin: 14 };
/** In a larger network, lines have no room beside the captions, and run behind them. */
const MOST_BESIDE_CAPTIONS = 60;
/** In a larger one, the captions have no room either. */
const MOST_WITH_CAPTIONS = 120;
/** How much less is enough: each pass may bring a node back a little. */
const SLACK = 4;
/** Most networks need fewer than 30, one of 40 people up to 300. */
const MOST_PASSES = 300;
/** The padding with which `separate` moves only discs that (almost) touch. */
const HARDLY_APART = -36;
/** In a larger network, only lines between records are cleared: those to a case have no room beside each other. */
const MOST_IN_STAR = 120;

export const haveRoomForCaptions = ({ length }: readonly NetworkNode[]): boolean =>
  length <= MOST_WITH_CAPTIONS;

interface Options {
  /** The others stay where they are, as pinned nodes do. */
  readonly movable?: readonly NetworkNode[];
  readonly passes?: number;
  /** Lines may run behind captions: they stay readable, and fewer nodes have to move. */
  readonly isTight?: boolean;
}

/**
 * Moves nodes until no line runs under a node that isn't one of its ends: a phone would look like somebody else's.
 * Returns whether it has succeeded.
 */
export function clearLines(
  nodes: readonly NetworkNode[],
  edges: readonly NetworkEdge[],
  { movable = nodes, passes = MOST_PASSES, isTight = nodes.length > MOST_BESIDE_CAPTIONS }: Options = {},
): boolean {
  const moving = new Set(movable.filter(({ isPinned }) => !isPinned));
  const resting = nodes.filter((node) => !moving.has(node));
  const lines = nodes.length > MOST_IN_STAR ? edges.filter((edge) => !isAtCase(edge)) : edges;
  const hasCaptions = haveRoomForCaptions(nodes);
  const room = isTight ? DISC_ALONE : WITH_CAPTION;
  let isClear = false;
  for (let pass = 0; pass < passes && !isClear; pass++) {
    isClear = true;
    for (const line of lines) {
      const { source, target } = line;
      for (const node of moving.has(source) || moving.has(target) ? nodes : moving) {
        const way = node === source || node === target ? null : wayOff(line, node, room);
        if (!way) continue;
        isClear &&= way.missing < SLACK;
        pushApart(line, node, way, moving);
      }
    }
    const hasOverlaps = hasCaptions
      ? separateCaptions(nodes, moving, SLACK)
      : separate([...moving], resting, { padding: isClear ? HARDLY_APART : 0, passes: 1 });
    isClear &&= !hasOverlaps;
  }
  return isClear;
}

const isAtCase = ({ source, target }: NetworkEdge): boolean =>
  source.type === 'case' || target.type === 'case';

interface Way extends Point {
  readonly missing: number;
  /** Where the line passes the node, from 0 at its source to 1 at its target. */
  readonly share: number;
}

/** How far the node must move to be clear of the line; null when it is. */
function wayOff({ source, target }: NetworkEdge, node: NetworkNode, { below, margin }: Room): Way | null {
  const across = target.x - source.x;
  const down = target.y - source.y;
  const x = node.x - source.x;
  const y = node.y + below - source.y;
  const square = across * across + down * down;
  const aside = y * across - x * down;
  const needed = node.radius + margin;
  if (aside * aside >= needed * needed * square) return null; // So it is for most nodes.
  const share = (x * across + y * down) / square;
  if (share <= 0 || share >= 1) return null;
  const length = Math.sqrt(square);
  const missing = needed - Math.abs(aside) / length;
  const way = ((aside < 0 ? -1 : 1) * missing) / length;
  return { x: -down * way, y: across * way, missing, share };
}

/** With less, an end that alone may move, and hardly turns the line away from the node, would be thrown out of sight. */
const SMALLEST_LEVER = 0.25;

/** Moves the node one way and the line's ends the other way, each as far as it changes the distance. */
function pushApart(
  { source, target }: NetworkEdge,
  node: NetworkNode,
  { x, y, share }: Way,
  moving: ReadonlySet<NetworkNode>,
): void {
  const ways = [
    [node, 1],
    [source, share - 1],
    [target, -share],
  ] as const;
  const parts = ways.filter(([one]) => moving.has(one));
  const total = Math.max(
    SMALLEST_LEVER,
    parts.reduce((sum, [, part]) => sum + part * part, 0),
  );
  for (const [one, part] of parts) moveTo(one, one.x + (x * part) / total, one.y + (y * part) / total);
}
