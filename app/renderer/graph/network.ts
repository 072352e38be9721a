import type { Point } from '../../src/shared/graph/geometry.ts';
import {
  type GraphData,
  type GraphEdge,
  type GraphNode,
  POSSIBLE_MATCHES,
} from '../../src/shared/graph/graph-data.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { readId } from '../../src/shared/values/read.ts';
import { colorOf, LOOKS } from './node-looks.ts';

/** A record in the drawn network. Its place is in world units; NaN until the layout has placed it. */
export interface NetworkNode extends GraphNode {
  readonly color: string;
  readonly radius: number;
  x: number;
  y: number;
  /** The speed at which the simulation moves it. */
  vx: number;
  vy: number;
  /** Where the simulation draws it: the middle of the network or, among several cases, its own case's place. */
  home: Point;
  /** Placed by hand: nothing but the user moves it. */
  isPinned: boolean;
  /** Drawn faintly, on the user's wish. */
  isHidden: boolean;
  /** When the layout placed it, in `performance.now()`; it grows from then on. */
  placedAt: number;
}

export interface NetworkEdge extends Omit<GraphEdge, 'source' | 'target'> {
  readonly source: NetworkNode;
  readonly target: NetworkNode;
  /** How far it is drawn beside the line between its ends: several edges of two nodes would cover each other. */
  aside: number;
}

export interface Network {
  /** In the host's order: later ones are drawn over earlier ones. */
  readonly nodes: readonly NetworkNode[];
  readonly edges: readonly NetworkEdge[];
  readonly nodeById: ReadonlyMap<string, NetworkNode>;
  /** The edges at each node, in the network's order. */
  readonly edgesAt: ReadonlyMap<NetworkNode, readonly NetworkEdge[]>;
}

/** Between the edges of two nodes, and between the outer ones of many: all end behind the smallest disc. */
const BESIDE = 8;
const WIDEST = 16;

/** So many nodes find their places in some 100 ms. In a larger network, they settle while it is shown. */
const MOST_AT_ONCE = 400;

/** The middle of every layout. */
export const WORLD_CENTRE: Point = { x: 0, y: 0 };

export function buildNetwork({ nodes: given, edges: links }: GraphData): Network {
  // Written out: further spreads would take several times as long for a large network.
  const nodes = given.map(
    (node): NetworkNode => ({
      ...node,
      label: showHiddenControls(node.label),
      color: colorOf(node),
      radius: LOOKS[node.type].radius,
      x: Number.NaN,
      y: Number.NaN,
      vx: 0,
      vy: 0,
      placedAt: Number.NEGATIVE_INFINITY,
      home: WORLD_CENTRE,
      isPinned: false,
      isHidden: false,
    }),
  );
  const nodeById = new Map(nodes.map((node) => [node.id, node]));
  const edgesAt = new Map<NetworkNode, NetworkEdge[]>(nodes.map((node) => [node, []]));
  const edges: NetworkEdge[] = [];
  for (const link of links) {
    const [source, target] = [nodeById.get(link.source), nodeById.get(link.target)];
    if (source && target)
      edges.push({ ...link, label: showHiddenControls(link.label), source, target, aside: 0 });
  }
  for (const edge of edges) {
    edgesAt.get(edge.source)?.push(edge);
    if (edge.target !== edge.source) edgesAt.get(edge.target)?.push(edge);
  }
  for (const edge of edges)
    if (edge.type === 'manual' || POSSIBLE_MATCHES.has(edge.type)) standBeside(edge, edgesAt);
  return { nodes, edges, nodeById, edgesAt };
}

/** Recorded edges never join the same two nodes twice. */
function standBeside(edge: NetworkEdge, edgesAt: ReadonlyMap<NetworkNode, readonly NetworkEdge[]>): void {
  const { source, target } = edge;
  const [fewest = []] = [source, target]
    .map((node) => edgesAt.get(node) ?? [])
    .sort((one, other) => one.length - other.length);
  const all = fewest.filter(
    (other) => [source, target].includes(other.source) && [source, target].includes(other.target),
  );
  const step = Math.min(BESIDE, WIDEST / (all.length - 1));
  all.forEach((one, index) => {
    one.aside = (index - (all.length - 1) / 2) * step * (one.source === source ? 1 : -1);
  });
}

export const NO_NETWORK = buildNetwork({ nodes: [], edges: [] });

export const settlesAtOnce = ({ nodes }: Pick<Network, 'nodes'>): boolean => nodes.length <= MOST_AT_ONCE;

export const otherEnd = (edge: NetworkEdge, node: NetworkNode): NetworkNode =>
  edge.source === node ? edge.target : edge.source;

export const caseNodeId = (caseId: number): string => `case_${caseId}`;

/** The case that a record belongs to, or that a case node stands for; 0 when there is none. */
export const caseIdOf = ({ type, data }: GraphNode): number =>
  readId(type === 'case' ? data.id : data.case_id);
