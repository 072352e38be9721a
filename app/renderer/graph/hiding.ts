import type { GraphEdgeType } from '../../src/shared/graph/graph-data.ts';
import { onOtherUser } from '../page/session.ts';
import { type Network, type NetworkNode, otherEnd } from './network.ts';

/** The edges between a person and what would still name them: phones, e-mail addresses and statements. */
const NAMING: ReadonlySet<GraphEdgeType> = new Set([
  'person-phone',
  'person-email',
  'statement-person',
  'statement-person-name',
]);

/** What the user has hidden or shown again, by node id. It outlasts every network, and a workstation lock. */
const wishes = new Map<string, 'hidden' | 'shown'>();
onOtherUser(() => wishes.clear());

/** Hides a node, or shows it again. What names a person goes with them, unless it names somebody shown, too. */
export function toggleHidden(network: Network, node: NetworkNode): void {
  const { isHidden } = node;
  wishes.delete(node.id);
  if (!isHidden) wishes.set(node.id, 'hidden');
  if (node.type === 'person') {
    for (const { id } of namedBy(network, node)) if (wishes.get(id) === 'shown') wishes.delete(id);
  }
  applyHiding(network);
  if (!isHidden || !node.isHidden) return;
  wishes.set(node.id, 'shown'); // Although the people are hidden whom it names.
  node.isHidden = false;
}

/** Shows all hidden nodes of the shown types again. */
export function showHidden(network: Network, isShown: (node: NetworkNode) => boolean): void {
  for (const node of network.nodes) if (node.isHidden && isShown(node)) toggleHidden(network, node);
}

/** Hides what the user has hidden, and what names only hidden people. */
export function applyHiding(network: Network): void {
  for (const node of network.nodes) node.isHidden = wishes.get(node.id) === 'hidden';
  for (const node of network.nodes) {
    if (node.type === 'person' || wishes.has(node.id)) continue;
    const people = namedBy(network, node);
    node.isHidden = people.length > 0 && people.every(({ isHidden }) => isHidden);
  }
}

const namedBy = ({ edgesAt }: Network, node: NetworkNode): readonly NetworkNode[] =>
  (edgesAt.get(node) ?? []).filter(({ type }) => NAMING.has(type)).map((edge) => otherEnd(edge, node));
