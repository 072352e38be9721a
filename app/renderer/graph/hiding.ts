import type { GraphEdgeType } from '../../src/shared/graph/graph-data.ts';
import { type Network, type NetworkNode, otherEnd } from './network.ts';

/** The edges between a person and what would still name them: phones, e-mail addresses and statements. */
const NAMING: ReadonlySet<GraphEdgeType> = new Set([
  'person-phone',
  'person-email',
  'statement-person',
  'statement-person-name',
]);

/** Hides a node, or shows it again. What names a person goes with them, unless it names somebody shown, too. */
export function toggleHidden(network: Network, node: NetworkNode): void {
  node.isHidden = !node.isHidden;
  if (node.type === 'person') hideWithPeople(network, namedBy(network, node));
}

/** Hides those of the records that name only hidden people, and shows the others. */
export function hideWithPeople(network: Network, records: readonly NetworkNode[]): void {
  for (const record of records) {
    const people = namedBy(network, record);
    record.isHidden = people.length > 0 && people.every(({ isHidden }) => isHidden);
  }
}

const namedBy = ({ edgesAt }: Network, node: NetworkNode): readonly NetworkNode[] =>
  (edgesAt.get(node) ?? []).filter(({ type }) => NAMING.has(type)).map((edge) => otherEnd(edge, node));
