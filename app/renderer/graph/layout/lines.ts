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
const MOST_WITH_CAPTIONS = 200;
/** How much less is enough: each pass may bring a node back a little. */
const SLACK = 4;
/** Most networks need fewer than 30, one of 40 people up to 300. */
export const MOST_PASSES = 300;
/** The padding with which `separate` moves only discs that (almost) touch. */
const HARDLY_APART = -36;
/** In a larger network, some lines to a case find no room beside each other. So many passes are spent on them. */
const MOST_IN_STAR = 120;
const STAR_PASSES = 100;

export const haveRoomForCaptions = ({ length }: readonly NetworkNode[]): boolean =>
  length <= MOST_WITH_CAPTIONS;
export const haveRoomBesideLines = ({ length }: readonly NetworkNode[]): boolean =>
  length <= MOST_BESIDE_CAPTIONS;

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
  { movable = nodes, passes = MOST_PASSES, isTight = !haveRoomBesideLines(nodes) }: Options = {},
): boolean {
  const moving = new Set(movable.filter(({ isPinned }) => !isPinned));
  const resting = nodes.filter((node) => !moving.has(node));
  const movers = [...moving];
  const crossings = edges.map((line) => ({
    line,
    others: moving.has(line.source) || moving.has(line.target) ? nodes : movers,
  }));
  const betweenRecords =
    nodes.length > MOST_IN_STAR ? crossings.filter(({ line }) => !isAtCase(line)) : crossings;
  const hasCaptions = haveRoomForCaptions(nodes);
  const room = isTight ? DISC_ALONE : WITH_CAPTION;
  let isClear = false;
  for (let pass = 0; pass < passes && !isClear; pass++) {
    isClear = true;
    for (const { line, others } of pass < STAR_PASSES ? crossings : betweenRecords) {
      const { source, target } = line;
      let course = courseOf(line);
      for (const node of others) {
        if (isAside(node, course, room) || node === source || node === target) continue;
        const way = wayOff(node, course, room);
        if (!way) continue;
        isClear &&= way.missing < SLACK;
        pushApart(line, node, way, moving);
        course = courseOf(line);
      }
    }
    const hasOverlaps = hasCaptions
      ? separateCaptions(nodes, moving, SLACK)
      : separate(movers, resting, { padding: isClear ? HARDLY_APART : 0, passes: 1 });
    isClear &&= !hasOverlaps;
  }
  return isClear;
}

const isAtCase = ({ source, target }: NetworkEdge): boolean =>
  source.type === 'case' || target.type === 'case';

/** Where a line runs. It is worked out once for all nodes, of which there are hundreds. */
const courseOf = ({ source: { x, y }, target }: NetworkEdge) => {
  const [across, down] = [target.x - x, target.y - y];
  return { x, y, across, down, square: across * across + down * down };
};
type Course = ReturnType<typeof courseOf>;

/** Whether the node is clear of the line, however long that is. */
function isAside(
  node: NetworkNode,
  { x, y, across, down, square }: Course,
  { below, margin }: Room,
): boolean {
  const aside = (node.y + below - y) * across - (node.x - x) * down;
  const needed = node.radius + margin;
  return aside * aside >= needed * needed * square;
}

interface Way extends Point {
  readonly missing: number;
  /** Where the line passes the node, from 0 at its source to 1 at its target. */
  readonly share: number;
}

/** How far a node that isn't aside must move to be clear of the line; null if the line doesn't reach it. */
function wayOff(node: NetworkNode, course: Course, { below, margin }: Room): Way | null {
  const { across, down, square } = course;
  const [x, y] = [node.x - course.x, node.y + below - course.y];
  const share = (x * across + y * down) / square;
  if (share <= 0 || share >= 1) return null;
  const aside = y * across - x * down;
  const length = Math.sqrt(square);
  const missing = node.radius + margin - Math.abs(aside) / length;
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
