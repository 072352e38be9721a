/*
 * Declares the requests that read the relationship graph, export it as a PDF, and create or delete
 * links in it. Apart from the graph of a single case, each takes one object as its payload.
 */
import type { GraphData, GraphNodePosition, GraphNodeType } from '../graph/graph-data.ts';
import type { GeneratedExport } from '../outputs/saved-output.ts';
import { ofCase } from './common-payloads.ts';
import { answers, asGiven, channel, ifGiven } from './define.ts';
import type { Refusal } from './outcome.ts';

interface GraphScope {
  readonly caseIds?: readonly number[];
  /** The cases whose records are shown, not only their names. */
  readonly expandedCaseIds?: readonly number[];
}

interface GraphQuery extends GraphScope {
  readonly anchorNodeId?: string;
}

/**
 * Shares its scope with the query, so the same case ids can select what is shown and what is
 * printed.
 */
interface GraphPdf extends GraphScope {
  readonly caseId?: number;
  readonly mode?: string;
  readonly nodeTypes?: readonly GraphNodeType[];
  /** Records that the user has hidden by themselves. */
  readonly hiddenNodeIds?: readonly string[];
  readonly nodePositions?: readonly GraphNodePosition[];
}

/**
 * Both ends are named by type and id, and those ids are strings even though `caseId` is a number.
 * The `id` answered on creation is what `graphDeleteLink` takes as `linkId`.
 */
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
  graphGetCaseData: channel('graph:getCaseData', 'viewer', ofCase, answers<GraphData>()),
  graphGetAllData: channel('graph:getAllData', 'viewer', ifGiven<GraphQuery>, answers<GraphData>()),
  graphExportPdf: channel(
    'graph:exportPdf',
    'investigator',
    ifGiven<GraphPdf>,
    answers<GeneratedExport | Refusal | { readonly ok: false; readonly reason: 'cancelled' }>(),
  ),
  graphCreateLink: channel(
    'graph:createLink',
    'investigator',
    asGiven<GraphLink>,
    answers<{ readonly ok: true; readonly id: string } | Refusal>(),
  ),
  graphDeleteLink: channel(
    'graph:deleteLink',
    'investigator',
    asGiven<{ readonly linkId: string }>,
    answers<{ readonly ok: true } | Refusal>(),
  ),
} as const;
