import {
  type GraphEdge,
  type GraphLinkedCase,
  type GraphNode,
  type ManualCrossCaseLink,
  splitNodeId,
} from '../../shared/graph/graph-data.ts';
import { readId } from '../../shared/values/read.ts';
import type { Connections } from './connections.ts';

/** Their ids say what they were. A link to any other record is left out once that is gone: nobody knows its name. */
const NAMED_BY_ID: readonly string[] = ['phone', 'email'];

interface OutsideLinks {
  readonly caseId: number;
  /** Each has one end among the nodes. */
  readonly links: readonly GraphEdge[];
  /** The nodes at the other ends, as far as they exist. */
  readonly others: ReadonlyMap<string, GraphNode>;
  readonly cases: Connections['cases'];
}

/** Notes on the nodes of a case which links lead to records of other cases, and to which cases. */
export function noteOutsideLinks(
  nodes: ReadonlyMap<string, GraphNode>,
  { caseId, links, others, cases }: OutsideLinks,
): GraphNode[] {
  const linksOf = Map.groupBy(links, ({ source, target }) => (nodes.has(source) ? source : target));

  /** The case of the record. A phone, an e-mail address and a tag have none of their own, but perhaps several. */
  function otherCasesOf(nodeId: string): readonly GraphLinkedCase[] {
    const node = others.get(nodeId);
    const own = cases.get(readId(node?.data.case_id));
    return (own ? [own] : (node?.linkedCases ?? [])).filter(({ id }) => id !== caseId);
  }

  function describeLink(link: GraphEdge, otherNodeId: string): ManualCrossCaseLink {
    const [otherType, key] = splitNodeId(otherNodeId);
    const [otherCase] = otherCasesOf(otherNodeId);
    return {
      linkId: link.linkId ?? '',
      relationship: link.label,
      notes: link.notes ?? '',
      otherEnd: link.source === otherNodeId ? 'source' : 'target',
      otherNodeId,
      otherType,
      otherLabel: others.get(otherNodeId)?.label ?? key,
      otherCaseId: otherCase?.id ?? 0,
      otherCaseNo: otherCase?.caseNo ?? '',
      otherCaseTitle: otherCase?.title ?? '',
    };
  }

  return [...nodes.values()].map((node) => {
    const manualCrossCaseLinks = (linksOf.get(node.id) ?? [])
      .map((link) => describeLink(link, link.source === node.id ? link.target : link.source))
      .filter(({ otherNodeId, otherType }) => others.has(otherNodeId) || NAMED_BY_ID.includes(otherType));
    if (!manualCrossCaseLinks.length) return node;
    if (node.type === 'case') return { ...node, manualCrossCaseLinks };
    const known = new Set(
      [...node.linkedCases, ...manualCrossCaseLinks.flatMap((link) => otherCasesOf(link.otherNodeId))].map(
        ({ id }) => id,
      ),
    );
    const linkedCases = [...cases.values()].filter(({ id }) => known.has(id));
    return { ...node, linkedCases, caseCount: linkedCases.length || 1, manualCrossCaseLinks };
  });
}
