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
export function toggleHidden({ edgesAt }: Network, node: NetworkNode): void {
  node.isHidden = !node.isHidden;
  if (node.type !== 'person') return;
  const namedBy = (one: NetworkNode) =>
    (edgesAt.get(one) ?? []).filter(({ type }) => NAMING.has(type)).map((edge) => otherEnd(edge, one));
  for (const record of namedBy(node)) record.isHidden = namedBy(record).every(({ isHidden }) => isHidden);
}
