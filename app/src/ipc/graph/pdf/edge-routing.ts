import type { Point } from '../../../shared/graph/geometry.ts';
import type { GraphEdge } from '../../../shared/graph/graph-data.ts';
import { createNodeGrid, type NodeGrid } from './node-grid.ts';
import { CAPTION_END, type PlacedNode, type PrintLayout, type ViewBox } from './print-layout.ts';

/** A quadratic Bézier curve, or a cubic one if it has a second control point. */
export interface EdgeRoute {
  readonly source: Point;
  readonly target: Point;
  readonly control: Point;
  readonly control2?: Point;
}

interface RoutedEdges {
  /** In the order of the edges. */
  readonly routes: readonly EdgeRoute[];
  /** Holds the nodes and all routes. */
  readonly viewBox: ViewBox;
}

/** To look for the clearest route takes 1 or 2 ms an edge. In a larger graph no single line can be followed anyway. */
const MAX_ROUTED = 5_000;

/** The parts of a node that no other edge should cross, measured from its point. */
const DISC_REACH = 40;
const CAPTION_REACH = 92;
const CAPTION_START = 33;
const CAPTION_BOTTOM = CAPTION_END + 4;

const BENDS = [0, 100, -100, 200, -200, 350, -350, 550, -550];
const SIDE_SPANS = [150, 250, 400, 650];
const SIDES = [
  [1, 1],
  [-1, -1],
  [1, -1],
  [-1, 1],
] as const;
const SLOPES = [
  [0, 0],
  [0, -100],
  [-100, 0],
  [100, 0],
  [0, 100],
  [100, -100],
  [-100, 100],
] as const;

export function pointOnRoute({ source, control, control2, target }: EdgeRoute, t: number): Point {
  const u = 1 - t;
  const [a, b, c, d] = control2
    ? [u ** 3, 3 * u * u * t, 3 * u * t * t, t ** 3]
    : [u * u, 2 * u * t, 0, t * t];
  const along = (axis: 'x' | 'y') =>
    a * source[axis] + b * control[axis] + c * (control2?.[axis] ?? 0) + d * target[axis];
  return { x: along('x'), y: along('y') };
}

/** Leads each edge around the circles and captions of other nodes, as far as one curve can. */
export function routeGraphEdges(
  edges: readonly Pick<GraphEdge, 'source' | 'target'>[],
  { positions, viewBox }: PrintLayout,
  onEdge: () => void,
): RoutedEdges {
  const grid = createNodeGrid<PlacedNode>();
  for (const node of positions.values()) grid.add(node);
  const pairs = new Map<string, number>();
  const isRouted = edges.length <= MAX_ROUTED;

  const routes = edges.map((edge) => {
    onEdge();
    const ends = [edge.source, edge.target].map((id) => positions.get(id)) as [PlacedNode, PlacedNode];
    const pair = [edge.source, edge.target].sort().join(' ');
    const earlier = pairs.get(pair) ?? 0;
    pairs.set(pair, earlier + 1);
    const curves = curvesBetween(ends, earlier, edge.source < edge.target);
    return isRouted ? findClearest(curves, grid) : (curves.next().value as EdgeRoute);
  });
  return { routes, viewBox: growAround(viewBox, routes) };
}

function findClearest(curves: Iterable<EdgeRoute>, grid: NodeGrid<PlacedNode>): EdgeRoute {
  let best: EdgeRoute | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const curve of curves) {
    const blocked = countBlocked(curve, grid, least);
    if (blocked >= least) continue;
    [best, least] = [curve, blocked];
    if (!blocked) break;
  }
  return best as EdgeRoute;
}

const stepsOf = ({ source, target }: EdgeRoute): number =>
  Math.min(128, Math.max(32, Math.ceil(Math.hypot(target.x - source.x, target.y - source.y) / 20)));

/** How many points of the curve lie on other nodes. Stops at the limit, with which a curve is worse already. */
function countBlocked(curve: EdgeRoute, grid: NodeGrid<PlacedNode>, limit: number): number {
  const steps = stepsOf(curve);
  let blocked = 0;
  for (let step = 0; step <= steps && blocked < limit; step++) {
    const { x, y } = pointOnRoute(curve, step / steps);
    const isBlocking = (node: PlacedNode) =>
      node !== curve.source && node !== curve.target && covers(node, x, y);
    const [left, right] = [x - CAPTION_REACH, x + CAPTION_REACH];
    if (grid.hasIn(left, right, y - CAPTION_BOTTOM, y + CAPTION_BOTTOM, isBlocking)) blocked++;
  }
  return blocked;
}

/** Whether a point lies on the node's circle or caption. */
function covers(node: PlacedNode, x: number, y: number): boolean {
  const [dx, dy] = [x - node.x, y - node.y];
  const away = node.isCaptionAbove ? -dy : dy;
  const isInCaption = Math.abs(dx) < node.captionWidth / 2 && away > CAPTION_START && away < CAPTION_BOTTOM;
  return isInCaption || dx * dx + dy * dy < DISC_REACH ** 2;
}

function growAround({ x, y, width, height }: ViewBox, routes: readonly EdgeRoute[]): ViewBox {
  let [left, right, top, bottom] = [x, x + width, y, y + height];
  for (const route of routes) {
    const steps = stepsOf(route);
    for (let step = 0; step <= steps; step++) {
      const point = pointOnRoute(route, step / steps);
      left = Math.min(left, point.x - 12);
      right = Math.max(right, point.x + 12);
      top = Math.min(top, point.y - 12);
      bottom = Math.max(bottom, point.y + 12);
    }
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** The curves for an edge, the plainest first. Parallel edges between two nodes fan out to both sides. */
function* curvesBetween(
  [source, target]: readonly [Point, Point],
  earlier: number,
  isForward: boolean,
): Generator<EdgeRoute> {
  const [dx, dy] = [target.x - source.x, target.y - source.y];
  const length = Math.max(1, Math.hypot(dx, dy));
  const side = isForward ? 1 : -1;
  const fan = (earlier % 2 ? 55 : -55) * Math.ceil(earlier / 2);
  for (const bend of [...BENDS, length, -length]) {
    const reach = (side * (fan + bend)) / length;
    const control = { x: (source.x + target.x) / 2 - dy * reach, y: (source.y + target.y) / 2 + dx * reach };
    yield { source, target, control };
  }
  for (const span of SIDE_SPANS) {
    for (const [sourceSide, targetSide] of SIDES) {
      for (const [sourceSlope, targetSlope] of SLOPES) {
        const reach = span + Math.abs(fan);
        yield {
          source,
          target,
          control: { x: source.x + sourceSide * reach, y: source.y + sourceSlope },
          control2: { x: target.x + targetSide * reach, y: target.y + targetSlope },
        };
      }
    }
  }
}
