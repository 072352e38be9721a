import { captionStandsAbove, NODE_HEIGHT, NODE_WIDTH, wrapCaption } from '../../../shared/graph/captions.ts';
import type { Point } from '../../../shared/graph/geometry.ts';
import type { GraphEdge, GraphNode, GraphNodePosition } from '../../../shared/graph/graph-data.ts';
import { isRecord, readList } from '../../../shared/values/read.ts';
import { createNodeGrid } from './node-grid.ts';

const LARGEST_COORDINATE = 1e7;

export interface ViewBox extends Point {
  readonly width: number;
  readonly height: number;
}

export interface PlacedNode extends Point {
  /** How wide its caption is, of which the node's point is the middle. */
  readonly captionWidth: number;
  readonly isCaptionAbove: boolean;
}

export interface PrintLayout {
  readonly positions: ReadonlyMap<string, PlacedNode>;
  readonly viewBox: ViewBox;
}

/** About the width of a line of a caption, with a margin that keeps edges away from it. */
export const widthOfLine = ({ length }: string): number => Math.min(6.5 * length, 176) + 8;
/** From a node's point to the end of its caption. */
export const CAPTION_END = 66;

/**
 * Places nodes where the page shows them, as far as their captions leave room, and the others in rings around the
 * first case.
 */
export function layoutGraph(
  nodes: readonly Pick<GraphNode, 'id' | 'type' | 'label'>[],
  requestedPositions: unknown,
  edges: readonly Pick<GraphEdge, 'source' | 'target'>[] = [],
): PrintLayout {
  const requested = readPositions(requestedPositions);
  const anchor = nodes.find(({ type }) => type === 'case') ?? nodes[0];
  const centre = requested.get(anchor?.id ?? '') ?? { x: 0, y: 0 };
  const inRings = placeInRings(
    nodes.filter((node) => node !== anchor).map(({ id }) => id),
    centre,
  );
  const takeRoom = createRoom();
  const places = new Map(
    nodes.map(({ id }) => [id, takeRoom(requested.get(id) ?? inRings.get(id) ?? centre)] as const),
  );
  return { positions: placeCaptions(nodes, places, edges), viewBox: boxAround([...places.values()]) };
}

/** A caption stands above its node where that keeps it clear of the node's edges and of the next caption above. */
function placeCaptions(
  nodes: readonly Pick<GraphNode, 'id' | 'label'>[],
  places: ReadonlyMap<string, Point>,
  edges: readonly Pick<GraphEdge, 'source' | 'target'>[],
): ReadonlyMap<string, PlacedNode> {
  const placeOf = (id: string) => places.get(id) as Point;
  const otherEnds = new Map<string, Point[]>(nodes.map(({ id }) => [id, []]));
  for (const { source, target } of edges) {
    otherEnds.get(source)?.push(placeOf(target));
    otherEnds.get(target)?.push(placeOf(source));
  }

  const higher = createNodeGrid<PlacedNode>();
  const meetsCaption = ({ x, y }: Point) =>
    higher.hasIn(x - NODE_WIDTH, x + NODE_WIDTH, y - 2 * CAPTION_END, y, (node) => {
      const isNear = Math.abs(node.x - x) < NODE_WIDTH && y - node.y < 2 * CAPTION_END;
      return isNear && !node.isCaptionAbove;
    });
  const fromTop = nodes.toSorted((one, other) => placeOf(one.id).y - placeOf(other.id).y);
  const placed = new Map<string, PlacedNode>();
  for (const { id, label } of fromTop) {
    const place = placeOf(id);
    const isCaptionAbove = captionStandsAbove(place, otherEnds.get(id) ?? []) && !meetsCaption(place);
    const captionWidth = Math.max(...wrapCaption(label).map(widthOfLine));
    const node = { ...place, captionWidth, isCaptionAbove };
    higher.add(node);
    placed.set(id, node);
  }
  return new Map(nodes.map(({ id }) => [id, placed.get(id) as PlacedNode]));
}

/** The first valid position for each id. The page's values are only hints. */
function readPositions(given: unknown): Map<string, Point> {
  const isCoordinate = (value: unknown) => typeof value === 'number' && Math.abs(value) <= LARGEST_COORDINATE;
  const positions = new Map<string, Point>();
  for (const one of readList(given)) {
    if (!isRecord(one) || !isCoordinate(one.x) || !isCoordinate(one.y)) continue;
    const { id, x, y } = one as unknown as GraphNodePosition;
    if (!positions.has(id)) positions.set(id, { x, y });
  }
  return positions;
}

/** The rings are ellipses, since a node needs more room across than down. Each holds as many as have room on it. */
function placeInRings(ids: readonly string[], centre: Point): Map<string, Point> {
  const places = new Map<string, Point>();
  for (let ring = 0; places.size < ids.length; ring++) {
    const held = ids.slice(places.size, places.size + 12 + 8 * ring);
    for (const [index, id] of held.entries()) {
      const turn = index / held.length;
      const angle = 2 * Math.PI * (held.length <= 2 ? turn : turn - 0.25); // Two stand beside the centre.
      places.set(id, {
        x: centre.x + Math.cos(angle) * (320 + 230 * ring),
        y: centre.y + Math.sin(angle) * (190 + 150 * ring),
      });
    }
  }
  return places;
}

/** Returns a function that finds a free place for a node, at a point or near it, and takes it. */
function createRoom(): (wanted: Point) => Point {
  const grid = createNodeGrid();
  const isFree = ({ x, y }: Point) =>
    !grid.hasIn(
      x - NODE_WIDTH,
      x + NODE_WIDTH,
      y - NODE_HEIGHT,
      y + NODE_HEIGHT,
      (node) => Math.abs(node.x - x) < NODE_WIDTH && Math.abs(node.y - y) < NODE_HEIGHT,
    );

  function findPlace({ x, y }: Point): Point {
    if (isFree({ x, y })) return { x, y };
    for (let distance = 0.5; ; distance += 0.5) {
      for (let step = 0; step < 16; step++) {
        const angle = (step * Math.PI) / 8;
        const place = {
          x: x + Math.cos(angle) * distance * NODE_WIDTH,
          y: y + Math.sin(angle) * distance * NODE_HEIGHT,
        };
        if (isFree(place)) return place;
      }
    }
  }
  return (wanted) => {
    const place = findPlace(wanted);
    grid.add(place);
    return place;
  };
}

/** Leaves room for the captions. The box of a few nodes isn't smaller, or they would print too large. */
function boxAround(points: readonly Point[]): ViewBox {
  if (!points.length) return { x: -420, y: -220, width: 840, height: 440 };
  const [left, right] = rangeOf(points.map(({ x }) => x));
  const [top, bottom] = rangeOf(points.map(({ y }) => y));
  const width = Math.max(800, right - left + NODE_WIDTH + 40);
  const height = Math.max(360, bottom - top + NODE_HEIGHT + 52);
  const captionShift = 14;
  return {
    x: (left + right - width) / 2,
    y: (top + bottom - height) / 2 + captionShift,
    width,
    height,
  };
}

const rangeOf = (values: readonly number[]): readonly [least: number, greatest: number] => [
  values.reduce((one, other) => Math.min(one, other)),
  values.reduce((one, other) => Math.max(one, other)),
];
