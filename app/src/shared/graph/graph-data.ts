/** The network of link analysis, as the host builds it and the page and the PDF draw it. */

/** In the order in which filters list them. */
export const GRAPH_NODE_TYPES = [
  'case',
  'person',
  'vehicle',
  'organization',
  'address',
  'asset',
  'alarm',
  'file',
  'evidence',
  'statement',
  'tag',
  'phone',
  'email',
] as const;

export type GraphNodeType = (typeof GRAPH_NODE_TYPES)[number];

export type GraphEdgeType =
  | 'case-person'
  | 'person-phone'
  | 'person-email'
  | 'case-address'
  | 'case-asset'
  | 'case-alarm'
  | 'case-evidence'
  | 'case-file'
  | 'case-statement'
  | 'statement-person'
  | 'statement-person-name'
  | 'case-tag'
  | 'case-vehicle'
  | 'case-org'
  | 'manual'
  | 'cross-case-match';

/** Edges that only suggest a match, such as equal names. They are drawn in a style of their own. */
export const POSSIBLE_MATCHES: ReadonlySet<GraphEdgeType> = new Set([
  'statement-person-name',
  'cross-case-match',
]);

export interface GraphLinkedCase {
  readonly id: number;
  readonly caseNo: string;
  readonly title: string;
  readonly status: string;
}

/** A link drawn by hand whose other end lies outside the graph. */
export interface ManualCrossCaseLink {
  readonly linkId: string;
  readonly relationship: string;
  readonly notes: string;
  /** Which end of the link lies outside: "Eva employed by Max" mustn't read "Max employed by Eva". */
  readonly otherEnd: 'source' | 'target';
  readonly otherNodeId: string;
  readonly otherType: string;
  readonly otherLabel: string;
  /** 0 when unknown. */
  readonly otherCaseId: number;
  readonly otherCaseNo: string;
  readonly otherCaseTitle: string;
}

export interface GraphNode {
  /** `<type>_<key>`, unique within a graph. */
  readonly id: string;
  readonly type: GraphNodeType;
  readonly label: string;
  /** What the inspector shows of the record, under the names of its columns. */
  readonly data: Readonly<Record<string, unknown>>;
  /** In how many cases the node is known; at least 1. */
  readonly caseCount: number;
  readonly linkedCases: readonly GraphLinkedCase[];
  readonly manualCrossCaseLinks?: readonly ManualCrossCaseLink[];
}

/** Splits a node's id into its type and the key of its record. */
export function splitNodeId(id: string): readonly [type: GraphNodeType, key: string] {
  const end = id.indexOf('_');
  return [id.slice(0, end) as GraphNodeType, id.slice(end + 1)];
}

export interface GraphEdge {
  readonly source: string;
  readonly target: string;
  readonly label: string;
  readonly type: GraphEdgeType;
  readonly notes?: string;
  /** Of a link drawn by hand. */
  readonly id?: string;
  readonly linkId?: string;
}

export interface GraphData {
  readonly nodes: readonly GraphNode[];
  readonly edges: readonly GraphEdge[];
}

export interface GraphNodePosition {
  readonly id: string;
  readonly x: number;
  readonly y: number;
}
