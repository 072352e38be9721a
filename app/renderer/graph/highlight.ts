import { type Network, type NetworkEdge, type NetworkNode, otherEnd } from './network.ts';

export interface Highlight {
  readonly nodes: ReadonlySet<NetworkNode>;
  readonly edges: ReadonlySet<NetworkEdge>;
}

interface Marks {
  readonly selected: NetworkNode | undefined;
  readonly focused: NetworkNode | undefined;
  /** The node of the case that the user works on. */
  readonly home: NetworkNode | undefined;
}

/**
 * What belongs to the focused node, or else to the selected one: its edges with their other ends and, for a focused
 * one, its shortest way to the user's case.
 */
export function findHighlight(
  { edgesAt }: Network,
  { selected, focused, home }: Marks,
  isShown: (node: NetworkNode) => boolean,
): Highlight {
  const nodes = new Set<NetworkNode>();
  const edges = new Set<NetworkEdge>();
  const isVisible = (node: NetworkNode | undefined): node is NetworkNode => Boolean(node && isShown(node));
  const visibleEdges = (node: NetworkNode) =>
    (edgesAt.get(node) ?? []).filter((edge) => isShown(otherEnd(edge, node)));

  if (isVisible(selected)) nodes.add(selected);
  const hub = isVisible(focused) ? focused : selected;
  if (!isVisible(hub)) return { nodes, edges };
  nodes.add(hub);
  for (const edge of visibleEdges(hub)) {
    edges.add(edge);
    nodes.add(otherEnd(edge, hub));
  }
  if (hub === focused && isVisible(home)) {
    for (const edge of findPath(hub, home, visibleEdges)) {
      edges.add(edge);
      nodes.add(edge.source).add(edge.target);
    }
  }
  return { nodes, edges };
}

/** The edges of a shortest path, from its end back to its start; none if there is no path. */
function findPath(
  start: NetworkNode,
  end: NetworkNode,
  edgesOf: (node: NetworkNode) => readonly NetworkEdge[],
): readonly NetworkEdge[] {
  const cameBy = new Map<NetworkNode, NetworkEdge | null>([[start, null]]);
  for (const node of cameBy.keys()) {
    if (node === end) break;
    for (const edge of edgesOf(node)) {
      const next = otherEnd(edge, node);
      if (!cameBy.has(next)) cameBy.set(next, edge);
    }
  }
  const path: NetworkEdge[] = [];
  let node = end;
  for (let edge = cameBy.get(node); edge; edge = cameBy.get(node)) {
    path.push(edge);
    node = otherEnd(edge, node);
  }
  return path;
}
