import type { GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { caseIdOf, type Network, type NetworkNode, otherEnd } from './network.ts';
import { LOOKS } from './node-looks.ts';

/** A link drawn by hand, as seen from one of its ends. */
interface LinkRow {
  readonly linkId: string;
  readonly relationship: string;
  readonly otherLabel: string;
  /** The other end's kind and case. */
  readonly meta: string;
  readonly notes: string;
}

const kindOf = (type: string): string => LOOKS[type as GraphNodeType]?.label ?? type;

/** The links at a node, also those whose other end lies outside the network. */
export function linksOf({ edgesAt }: Network, node: NetworkNode): readonly LinkRow[] {
  const inside = (edgesAt.get(node) ?? []).map((edge): LinkRow => {
    const other = otherEnd(edge, node);
    const meta = [kindOf(other.type), other.linkedCases.find(({ id }) => id === caseIdOf(other))?.caseNo];
    return {
      linkId: edge.linkId ?? '',
      relationship: edge.label || 'linked to',
      otherLabel: other.label,
      meta: meta.filter(Boolean).join(' | '),
      notes: edge.notes ?? '',
    };
  });
  const outside = (node.manualCrossCaseLinks ?? []).map((link): LinkRow => {
    const meta = [kindOf(link.otherType), link.otherCaseNo || link.otherCaseTitle];
    return { ...link, meta: meta.filter(Boolean).join(' | ') || 'Cross-case manual link' };
  });
  const byId = new Map([...outside, ...inside].map((link) => [link.linkId, link]));
  byId.delete(''); // Edges that nobody has drawn.
  return [...byId.values()];
}
