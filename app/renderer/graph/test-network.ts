/*
 * Builds networks for tests from short texts, through the same buildNetwork that takes real graph
 * data. The text is split at commas into edges and at " - " into ids, and an id's part before the
 * underscore becomes the node's type. caseWith writes such text for networkOf, and nodeOf reads a
 * node back from the result.
 */
import type { GraphEdge, GraphNode, GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { buildNetwork, type Network, type NetworkNode } from './network.ts';

/** A network from "case_1 - person_2" for each edge, or a node's id alone. Labels are ids unless given. */
export function networkOf(text: string, more: Readonly<Record<string, Partial<GraphNode>>> = {}): Network {
  const nodes = new Map<string, GraphNode>();
  const add = (id: string): string => {
    const [type = '', key = ''] = id.split('_');
    const data = type === 'case' ? { id: Number(key) } : { case_id: 1 };
    const node = { id, type: type as GraphNodeType, label: id, data, caseCount: 1, linkedCases: [] };
    // An id named in several edges stays one node, and what `more` gives for it replaces the
    // defaults.
    if (!nodes.has(id)) nodes.set(id, { ...node, ...more[id] });
    return id;
  };
  const edges = text.split(',').flatMap((part): GraphEdge[] => {
    const [source = '', target] = part.split(' - ').map((id) => add(id.trim()));
    // The order counts: "person_1 - phone_2" is a person-phone edge, "phone_2 - person_1" a manual
    // one.
    const type = target?.startsWith('phone') && source.startsWith('person') ? 'person-phone' : 'manual';
    return target ? [{ source, target, label: 'knows', type }] : [];
  });
  return buildNetwork({ nodes: [...nodes.values()], edges });
}

/** A case with this many records of a type. */
export const caseWith = (count: number, type: GraphNodeType = 'file', caseId = 1): string =>
  Array.from({ length: count }, (_, index) => `case_${caseId} - ${type}_${caseId * 10_000 + index}`).join();

export function nodeOf({ nodeById }: Network, id: string): NetworkNode {
  const node = nodeById.get(id);
  if (!node) throw new Error(`The network has no ${id}.`);
  return node;
}
