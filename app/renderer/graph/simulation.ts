import { clearLines, haveRoomBesideLines, haveRoomForCaptions } from './layout/lines.ts';
import { forNearPairs } from './layout/nearby.ts';
import { moveTo } from './layout/rings.ts';
import { spreadEvenly } from './layout/spread.ts';
import { type Network, type NetworkEdge, type NetworkNode, settlesAtOnce } from './network.ts';
import { LOOKS } from './node-looks.ts';

/** Nodes further apart don't repel each other. */
const REACH = 500;
const STIFFNESS = 0.028;
const GRAVITY = 0.008;
const DAMPING = 0.82;
/** Units a tick. Without this limit, a case of a few hundred records flies apart. */
const TOP_SPEED = 40;
const LONGEST_EXTENSION = 90;

export const SETTLING_STRENGTH = 0.72;
/** From one step to the next. */
export const DECAY = 0.96;
const STEPS = 54;
/** Across: captions are wide, and so are the canvas and the paper. */
const STRETCH = 1.4;

export interface Forces {
  /** The nodes of the shown types, and the edges between them. */
  readonly nodes: readonly NetworkNode[];
  readonly edges: readonly NetworkEdge[];
  /** How many edges a node has, also to nodes that aren't shown. */
  readonly degreeOf: (node: NetworkNode) => number;
}

/** Lets the nodes repel each other, the edges pull their ends together, and each be drawn home; one step of it. */
export function settle({ nodes, edges, degreeOf }: Forces, strength: number): void {
  const caseCount = Math.max(1, nodes.filter(({ type }) => type === 'case').length);
  const repulsion = 9500 + Math.min(4500, 350 * caseCount);
  const springLength = 210 + Math.min(90, 8 * caseCount);

  forNearPairs(nodes, REACH, (one, other) => {
    const across = other.x - one.x;
    const down = other.y - one.y;
    const square = across * across + down * down;
    if (square > REACH * REACH || square === 0) return;
    const force = (repulsion * (one.radius + other.radius)) / 24 / square;
    pullTogether(one, other, -force / Math.sqrt(square), across, down);
  });
  for (const edge of edges) {
    const { source, target } = edge;
    const across = target.x - source.x;
    const down = target.y - source.y;
    const length = Math.hypot(across, down) || 1;
    const extension = Math.min(LONGEST_EXTENSION, 12 * Math.max(degreeOf(source), degreeOf(target)));
    const force = STIFFNESS * (length - springLength - extension);
    pullTogether(source, target, force / length, across, down);
  }
  for (const node of nodes) {
    if (node.isPinned) node.vx = node.vy = 0;
    if (node.isPinned) continue;
    const pull = GRAVITY * LOOKS[node.type].weight;
    node.vx = (node.vx + (node.home.x - node.x) * pull) * DAMPING;
    node.vy = (node.vy + (node.home.y - node.y) * pull) * DAMPING;
    const slowdown = Math.min(1, TOP_SPEED / Math.hypot(node.vx, node.vy));
    node.vx *= slowdown;
    node.vy *= slowdown;
    node.x += node.vx * strength;
    node.y += node.vy * strength;
  }
}

/** Pinned nodes take part, but never move. */
function pullTogether(
  one: NetworkNode,
  other: NetworkNode,
  force: number,
  across: number,
  down: number,
): void {
  one.vx += across * force;
  one.vy += down * force;
  other.vx -= across * force;
  other.vy -= down * force;
}

/** Lets the nodes of a small network find their places before it is shown, with no line under a foreign node. */
export function settleAtOnce(network: Network): void {
  if (!settlesAtOnce(network)) return;
  const { nodes, edges, edgesAt } = network;
  const degreeOf = (node: NetworkNode) => edgesAt.get(node)?.length ?? 0;
  for (let step = 0; step < STEPS; step++) {
    settle({ nodes, edges, degreeOf }, SETTLING_STRENGTH * DECAY ** step);
  }
  const [home, other] = nodes.filter(({ type }) => type === 'case');
  if (home && !other && !haveRoomBesideLines(nodes)) {
    spreadEvenly(network, home);
    clearLines(nodes, edges, { movable: nodes.filter((node) => node !== home) });
    return;
  }
  if (haveRoomForCaptions(nodes)) {
    for (const node of nodes) {
      node.home = { x: node.home.x * STRETCH, y: node.home.y };
      moveTo(node, node.x * STRETCH, node.y);
    }
  }
  clearLines(nodes, edges);
}
