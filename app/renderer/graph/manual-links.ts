import type { GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { caseIdOf, type Network, type NetworkEdge, type NetworkNode, otherEnd } from './network.ts';
import { LOOKS } from './node-looks.ts';
import { DEFAULT_RELATIONSHIP } from './relationships.ts';

/** A link drawn by hand, as seen from one of its ends. */
interface LinkRow {
  readonly linkId: string;
  readonly relationship: string;
  readonly otherLabel: string;
  /** Whether the link was drawn from the other end: "Eva employed by Max" mustn't read "employed by Eva" at Max. */
  readonly leadsHere: boolean;
  readonly sentence: string;
  /** The other end's kind and case. */
  readonly meta: string;
  readonly notes: string;
}

const kindOf = (type: string): string => LOOKS[type as GraphNodeType]?.label ?? type;

/** What a link says, in the direction in which it was drawn. */
export const sentenceOf = ({ source, label, target }: NetworkEdge): string =>
  `${source.label} ${label || DEFAULT_RELATIONSHIP} ${target.label}`;

/** The links at a node, also those whose other end lies outside the network. */
export function linksOf({ edgesAt }: Network, node: NetworkNode): readonly LinkRow[] {
  const inside = (edgesAt.get(node) ?? []).map((edge): LinkRow => {
    const other = otherEnd(edge, node);
    const meta = [kindOf(other.type), other.linkedCases.find(({ id }) => id === caseIdOf(other))?.caseNo];
    return {
      linkId: edge.linkId ?? '',
      relationship: edge.label || DEFAULT_RELATIONSHIP,
      otherLabel: other.label,
      leadsHere: edge.target === node,
      sentence: sentenceOf(edge),
      meta: meta.filter(Boolean).join(' | '),
      notes: edge.notes ?? '',
    };
  });
  const outside = (node.manualCrossCaseLinks ?? []).map((link): LinkRow => {
    const relationship = showHiddenControls(link.relationship);
    const otherLabel = showHiddenControls(link.otherLabel);
    const leadsHere = link.otherEnd === 'source';
    const [source, target] = leadsHere ? [otherLabel, node.label] : [node.label, otherLabel];
    const meta = [kindOf(link.otherType), link.otherCaseNo || link.otherCaseTitle];
    return {
      ...link,
      relationship,
      otherLabel,
      leadsHere,
      sentence: `${source} ${relationship} ${target}`,
      meta: meta.filter(Boolean).join(' | ') || 'Cross-case manual link',
    };
  });
  const byId = new Map([...outside, ...inside].map((link) => [link.linkId, link]));
  byId.delete(''); // Edges that nobody has drawn.
  return [...byId.values()];
}
