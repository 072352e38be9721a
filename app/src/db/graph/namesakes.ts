import { type GraphNode, type GraphNodeType, splitNodeId } from '../../shared/graph/graph-data.ts';
import { sha256 } from '../cases/embedded-records.ts';

/** The others have a number in their label, or a name that may not be changed. */
const NUMBERED: ReadonlySet<GraphNodeType> = new Set([
  'person',
  'vehicle',
  'organization',
  'address',
  'asset',
  'alarm',
]);

export const mayHaveNamesakes = ({ type }: GraphNode): boolean => NUMBERED.has(type);

const nameOf = ({ type, label, data }: GraphNode): string => `${type} ${data.case_id} ${label}`;

/** A record keeps its number for good. The ids of vehicles and organisations are too long to be read. */
function numberOf({ id }: GraphNode): string {
  const [, key] = splitNodeId(id);
  return /^\d+$/.test(key) ? key : String(10_000 + (Number.parseInt(sha256(key).slice(0, 8), 16) % 90_000));
}

const withNumber = (node: GraphNode): GraphNode => ({ ...node, label: `${node.label} (${numberOf(node)})` });

/**
 * Numbers records that bear the name of another record of their case: "Unknown Male" may be three people, linked with
 * others each. `known` has all records of the nodes' cases, whether they are shown or not: a name must mean the same
 * record in every picture.
 */
export function tellApart(nodes: readonly GraphNode[], known: Iterable<GraphNode>): GraphNode[] {
  const groups = Map.groupBy([...known].filter(mayHaveNamesakes), nameOf);
  const namesakes = [...groups.values()].filter(({ length }) => length > 1).flat();
  // Somebody may have been entered as "Unknown Male (2)".
  const taken = new Set([...namesakes, ...namesakes.map(withNumber)].map(nameOf));
  return nodes.map((node) => (taken.has(nameOf(node)) ? withNumber(node) : node));
}
