import { ofCase } from './common-payloads.ts';
import { asGiven, channel, ifGiven } from './define.ts';

interface GraphScope {
  readonly caseIds?: readonly number[];
  /** The cases whose records are shown, not only their names. */
  readonly expandedCaseIds?: readonly number[];
}

interface GraphQuery extends GraphScope {
  readonly anchorNodeId?: string;
}

interface GraphPdf extends GraphScope {
  readonly caseId?: number;
  readonly mode?: string;
  readonly nodeTypes?: readonly string[];
  readonly nodePositions?: readonly { readonly id: string; readonly x: number; readonly y: number }[];
}

interface GraphLink {
  readonly caseId: number;
  readonly sourceType: string;
  readonly sourceId: string;
  readonly targetType: string;
  readonly targetId: string;
  readonly relationship: string;
  readonly notes?: string;
}

export const graphChannels = {
  graphGetCaseData: channel('graph:getCaseData', 'viewer', ofCase),
  graphGetAllData: channel('graph:getAllData', 'viewer', ifGiven<GraphQuery>),
  graphExportPdf: channel('graph:exportPdf', 'investigator', ifGiven<GraphPdf>),
  graphCreateLink: channel('graph:createLink', 'investigator', asGiven<GraphLink>),
  graphDeleteLink: channel('graph:deleteLink', 'investigator', asGiven<{ readonly linkId: string }>),
} as const;
