import { discBox, type Point } from '../../../shared/graph/geometry.ts';
import type { GraphEdge } from '../../../shared/graph/graph-data.ts';
import { createTakenRoom, type TakenRoom } from '../../../shared/taken-room.ts';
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

/** How far a node's circle reaches from its point, and how near to it an edge would seem to end there. */
const CIRCLE_REACH = 28;
const NEAR_CIRCLE = 40;
const CAPTION_REACH = 92;
const CAPTION_START = 33;
const CAPTION_BOTTOM = CAPTION_END + 4;

/** What speaks against a curve, for each of its points. Captions stay readable, since their letters stand above the edges. */
const ON_CIRCLE = 60;
const BESIDE_CIRCLE = 2;
const ON_CAPTION = 1;
/** Of an added link, on or beside another one: the eye would go on along the wrong line. */
const ON_LINK = 10;
const BESIDE_LINK = 20;
/** So near to its ends, other links may come as near as they like. */
const AT_END = 100;
/** More of them can't keep clear of each other. */
const MOST_CLEAR_LINKS = 200;
/** The same for a curve that is twice as long as the straight line: the eye can't follow it. */
const DETOUR = 200;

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

/** The part of a curve between two shares of its way, by De Casteljau's algorithm. */
export function cutRoute(route: EdgeRoute, from: number, to: number): EdgeRoute {
  const { source, control, control2, target } = route;
  const points = control2 ? [source, control, control2, target] : [source, control, target];
  const [start, next, ...others] = points.map((_, index) => {
    let left = points;
    for (let step = 1; step < points.length; step++) left = pointsBetween(left, step > index ? from : to);
    return left[0] as Point;
  }) as [Point, Point, Point, Point?];
  const [second, end] = others;
  return end
    ? { source: start, control: next, control2: second, target: end }
    : { source: start, control: next, target: second };
}

const pointsBetween = (points: readonly Point[], share: number): Point[] =>
  points.slice(1).map(({ x, y }, index) => {
    const before = points[index] as Point;
    return { x: before.x + (x - before.x) * share, y: before.y + (y - before.y) * share };
  });

/** Leads each edge around the circles of other nodes, and around their captions where that is no detour. */
export function routeGraphEdges(
  edges: readonly (Pick<GraphEdge, 'source' | 'target'> & Partial<Pick<GraphEdge, 'type'>>)[],
  { positions, viewBox }: PrintLayout,
  onEdge: () => void,
): RoutedEdges {
  const grid = createNodeGrid<PlacedNode>();
  for (const node of positions.values()) grid.add(node);
  const pairs = new Map<string, number>();
  const isRouted = edges.length <= MAX_ROUTED;
  /** Where the added links run that have their route. */
  const links = createTakenRoom();
  const keepClear = edges.filter(({ type }) => type === 'manual').length <= MOST_CLEAR_LINKS;

  const routes = edges.map((edge) => {
    onEdge();
    const ends = [edge.source, edge.target].map((id) => positions.get(id)) as [PlacedNode, PlacedNode];
    const pair = [edge.source, edge.target].sort().join(' ');
    const earlier = pairs.get(pair) ?? 0;
    pairs.set(pair, earlier + 1);
    const curves = curvesBetween(ends, earlier, edge.source < edge.target);
    if (!isRouted) return curves.next().value as EdgeRoute;
    if (edge.type !== 'manual' || !keepClear) return findClearest(curves, { grid });
    const route = findClearest(curves, { grid, links });
    const steps = stepsOf(route);
    for (let step = 0; step <= steps; step++) {
      const point = pointOnRoute(route, step / steps);
      const isAtEnd = ends.some(({ x, y }) => Math.hypot(x - point.x, y - point.y) < AT_END);
      if (!isAtEnd) links.take(discBox(point, BESIDE_LINK));
    }
    return route;
  });
  return { routes, viewBox: growAround(viewBox, routes) };
}

interface Obstacles {
  readonly grid: NodeGrid<PlacedNode>;
  readonly links?: TakenRoom;
}

function findClearest(curves: Iterable<EdgeRoute>, obstacles: Obstacles): EdgeRoute {
  let best: EdgeRoute | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const curve of curves) {
    const detour = DETOUR * detourOf(curve);
    if (detour >= least) continue;
    const blocked = costOfCrossing(curve, obstacles, least - detour);
    if (detour + blocked >= least) continue;
    [best, least] = [curve, detour + blocked];
    if (!blocked) break;
  }
  return best as EdgeRoute;
}

/** By how much the curve is longer than the straight line, as a share of that. */
function detourOf(curve: EdgeRoute): number {
  const { source, target } = curve;
  let length = 0;
  let last: Point = source;
  for (let step = 1; step <= 16; step++) {
    const point = pointOnRoute(curve, step / 16);
    length += Math.hypot(point.x - last.x, point.y - last.y);
    last = point;
  }
  return length / Math.max(1, Math.hypot(target.x - source.x, target.y - source.y)) - 1;
}

const stepsOf = ({ source, target }: EdgeRoute): number =>
  Math.min(128, Math.max(32, Math.ceil(Math.hypot(target.x - source.x, target.y - source.y) / 20)));

/**
 * What the curve costs where it crosses other nodes and links, or comes back to an end that it has left: its arrow would
 * point away from there. Stops at the limit, with which it is worse already.
 */
function costOfCrossing(curve: EdgeRoute, { grid, links }: Obstacles, limit: number): number {
  const isEnd = (node: PlacedNode) => node === curve.source || node === curve.target;
  const steps = stepsOf(curve);
  let cost = 0;
  let [hasLeft, hasArrived] = [false, false];
  for (let step = 0; step <= steps && cost < limit; step++) {
    const point = pointOnRoute(curve, step / steps);
    const isAt = ({ x, y }: Point) => Math.hypot(x - point.x, y - point.y) < CIRCLE_REACH;
    if ((hasLeft && isAt(curve.source)) || (hasArrived && !isAt(curve.target))) cost += ON_CIRCLE;
    hasLeft ||= !isAt(curve.source);
    hasArrived ||= isAt(curve.target);
    cost += costAt(point, grid, isEnd);
    if (links && !links.isFree(discBox(point, 0))) cost += ON_LINK;
  }
  return cost;
}

function costAt({ x, y }: Point, grid: NodeGrid<PlacedNode>, isEnd: (node: PlacedNode) => boolean): number {
  let cost = 0;
  const [left, right] = [x - CAPTION_REACH, x + CAPTION_REACH];
  grid.hasIn(left, right, y - CAPTION_BOTTOM, y + CAPTION_BOTTOM, (node) => {
    if (!isEnd(node)) cost = Math.max(cost, costBeside(node, x - node.x, y - node.y));
    return cost === ON_CIRCLE;
  });
  return cost;
}

/** For a point this far from the node's. */
function costBeside({ captionWidth, isCaptionAbove }: PlacedNode, across: number, down: number): number {
  const distance = Math.hypot(across, down);
  if (distance < NEAR_CIRCLE) return distance < CIRCLE_REACH ? ON_CIRCLE : BESIDE_CIRCLE;
  const away = isCaptionAbove ? -down : down;
  const isInCaption = Math.abs(across) < captionWidth / 2 && away > CAPTION_START && away < CAPTION_BOTTOM;
  return isInCaption ? ON_CAPTION : 0;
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
