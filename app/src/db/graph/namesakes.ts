import type { GraphNode, GraphNodeType } from '../../shared/graph/graph-data.ts';

/** The others have a number in their label, or a name that may not be changed. */
const NUMBERED: ReadonlySet<GraphNodeType> = new Set([
  'person',
  'vehicle',
  'organization',
  'address',
  'asset',
  'alarm',
]);

/** Numbers records of one case that have the same label: "Unknown Male" may be three people, linked with others each. */
export function tellApart(nodes: readonly GraphNode[]): GraphNode[] {
  const groups = Map.groupBy(
    nodes.filter(({ type }) => NUMBERED.has(type)),
    ({ type, label, data }) => `${type} ${data.case_id} ${label}`,
  );
  const numbers = new Map<GraphNode, number>();
  for (const group of groups.values()) {
    if (group.length > 1) for (const [index, node] of group.entries()) numbers.set(node, index + 1);
  }
  return nodes.map((node) =>
    numbers.has(node) ? { ...node, label: `${node.label} (${numbers.get(node)})` } : node,
  );
}
