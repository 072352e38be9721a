import type { Point } from '../../src/shared/graph/geometry.ts';
import { clearLines } from './layout/lines.ts';
import { type NetworkNode, settlesAtOnce } from './network.ts';
import { DECAY, SETTLING_STRENGTH, settle } from './simulation.ts';
import { graph, isShown, shownNodes } from './state.ts';
import { UNMOVED, type Viewport } from './viewport.ts';

const SETTLING_MS = 900;
const WEAKEST = 0.001;
/** The share of the way to its target that the view covers in a frame. */
const EASING = 0.12;
const GROWTH_MS = 400;

/** Where the view is, and what moves. */
export const motion = {
  view: UNMOVED,
  /** Where the view is on its way to. */
  target: UNMOVED,
  /** Keeps the whole network in view, until the user moves something. */
  isFitting: false,
  /** How strongly the simulation moves the nodes; 0 while it rests. */
  strength: 0,
  settlesUntil: 0,
  /** New nodes grow until then. */
  growsUntil: 0,
};

export function jumpTo(view: Viewport): void {
  motion.view = view;
  motion.target = view;
}

/** Lets the view coast on from its last step, ever more slowly. */
export function throwView({ x, y }: Point): void {
  const { view } = motion;
  motion.target = { ...view, x: view.x + x / EASING, y: view.y + y / EASING };
}

/** Lets the view and the nodes rest where they are. */
export function stopMotion(): void {
  motion.target = motion.view;
  motion.strength = 0;
}

/** Lets the nodes find their places, for as long as `limit` or until the forces have faded. */
export function startSettling(strength = SETTLING_STRENGTH, limit = SETTLING_MS): void {
  motion.strength = strength;
  motion.settlesUntil = performance.now() + limit;
}

/** Moves the nodes one step on. Returns whether they were still settling. */
export function settleFurther(): boolean {
  if (!motion.strength) return false;
  const isOver = performance.now() >= motion.settlesUntil || motion.strength < WEAKEST;
  if (isOver) {
    motion.strength = 0;
    return true;
  }
  const { network } = graph;
  const nodes = shownNodes();
  const edges = network.edges.filter(({ source, target }) => isShown(source) && isShown(target));
  const degreeOf = (node: NetworkNode) => network.edgesAt.get(node)?.length ?? 0;
  settle({ nodes, edges, degreeOf }, motion.strength);
  if (settlesAtOnce(network)) clearLines(nodes, edges, { passes: 1 });
  motion.strength *= DECAY;
  return true;
}

/** Moves the view towards its target. Returns whether it was still on its way. */
export function moveView(): boolean {
  const { view, target } = motion;
  if (view === target) return false;
  const [x, y, scale] = [target.x - view.x, target.y - view.y, target.scale - view.scale];
  const isThere = Math.hypot(x, y) < 0.5 && Math.abs(scale) < 0.001 * target.scale;
  motion.view = isThere
    ? target
    : { x: view.x + EASING * x, y: view.y + EASING * y, scale: view.scale + EASING * scale };
  return true;
}

/** Lets these nodes grow to their size. */
export function startGrowth(nodes: readonly NetworkNode[]): void {
  if (!nodes.length) return;
  const now = performance.now();
  for (const node of nodes) node.placedAt = now;
  motion.growsUntil = now + GROWTH_MS;
}
