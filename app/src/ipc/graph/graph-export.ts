/*
 * Turns a page's request into a link analysis PDF: it reads the graph, filters it, asks for a
 * destination, prints, and publishes the result with an audit entry. Records and classifications
 * come from the database, while the request supplies the scope, the filters and the node
 * positions. All content is read before the save dialog opens, so it matches the document's date.
 * A missing case or a cancelled dialog comes back as an `ok: false` result.
 */
import { basename } from 'node:path';
import type { Connections } from '../../db/graph/connections.ts';
import type { QelDb } from '../../db/qel-db.ts';
import {
  GRAPH_NODE_TYPES,
  type GraphData,
  type GraphNode,
  type GraphNodeType,
} from '../../shared/graph/graph-data.ts';
import { safeName } from '../../shared/safe-name.ts';
import { countOf } from '../../shared/text.ts';
import { formatLocalDateStamp } from '../../shared/values/local-date.ts';
import { readId, readList, readText } from '../../shared/values/read.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import type { ExportContext, ExportGuard } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';
import { getClassificationDisplay } from '../reports/report-export-primitives.ts';
import { resolveCaseScopeClassification } from '../reports/report-scope-classification.ts';
import { readGraphScope } from './graph-scope.ts';
import { type LinkAnalysisPdfInput, printLinkAnalysisPdf } from './pdf/link-analysis-pdf.ts';
import { findCaseConnections } from './read-graph.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'printer'>;

/** Prints the graph that the page shows. The page names only its scope, and where the nodes stand. */
export async function exportGraph(
  context: Context,
  call: Call,
  guard: ExportGuard,
  request: Readonly<Record<string, unknown>>,
) {
  const { db } = guard;
  const caseId = readId(request.caseId);
  if (!caseId) return { ok: false, error: 'No active case selected.' } as const;
  const connections = await findCaseConnections(db);
  // Time has passed in the await, so the guard is asked again. The reads that follow are
  // synchronous.
  guard.assertCurrent();
  // The dialog may stay open for long. The document is dated when its records were read.
  const generatedAt = new Date();
  const content = readContent(db, caseId, request, connections);
  if (!content) return { ok: false, error: 'The active case no longer exists.' } as const;

  const name = content.scope ? 'Multi-Case' : content.caseInfo.caseNo;
  // A stamp such as 2031-04-09 becomes 31_04_09.
  const day = formatLocalDateStamp(generatedAt).slice(2).replaceAll('-', '_');
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Link Analysis PDF',
    defaultPath: `${safeName(name)}_Link_Analysis_${day}.pdf`,
    filters: [{ name: 'PDF Document', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' } as const;

  const buffer = await printLinkAnalysisPdf(context.printer, {
    ...content,
    nodePositions: request.nodePositions,
    generatedBy: call.actor,
    generatedAt,
    signal: guard.signal,
  });
  // The entry holds just the file name, not the folder that the user chose.
  const audit = auditExport(db, ({ sha256 }) => ({
    caseId,
    message: 'Link analysis PDF exported',
    meta: { fileName: basename(destination.filePath), sha256 },
  }));
  return publishGeneratedExport({ ...destination, guard, buffer, kind: 'link_analysis_pdf', caseId, audit });
}

/** What the document shows, or undefined if none of its cases exists. */
function readContent(
  db: QelDb,
  caseId: number,
  request: Readonly<Record<string, unknown>>,
  connections: Connections,
): Pick<LinkAnalysisPdfInput, 'graph' | 'omittedRecords' | 'caseInfo' | 'scope' | 'cases'> | undefined {
  const isCrossCase = request.mode === 'all';
  const given = readGraphScope(request);
  // Mode `all` without a usable case id falls back to the active case, but still takes the
  // cross-case query below.
  const asked =
    isCrossCase && given.caseIds.length ? given : { caseIds: [caseId], expandedCaseIds: [caseId] };
  const whole = isCrossCase ? db.getCrossCaseGraph(asked, connections) : db.getCaseGraph(caseId, connections);
  const ofTypes = keepTypes(whole, request.nodeTypes);
  const hidden = new Set(readList(request.hiddenNodeIds));
  const graph = keepNodes(ofTypes, ({ id }) => !hidden.has(id));
  // Counted in two steps, so no node counts twice. If the types leave 7 of 10 nodes and 2 of those
  // are hidden, this gives 3 and 2, with 5 printed. A hidden node of an unwanted type counts under
  // `ofOtherTypes`.
  const omittedRecords = {
    ofOtherTypes: whole.nodes.length - ofTypes.nodes.length,
    hidden: ofTypes.nodes.length - graph.nodes.length,
  };

  const settings = db.getSettings();
  const displayClassification = (code: unknown) => getClassificationDisplay(code, { settings });
  // Looks in the whole graph, so a case stays listed even if its own node is filtered out. Ids
  // without a case node drop out.
  const scope = asked.caseIds.flatMap((id) => {
    const node = whole.nodes.find((one) => one.id === `case_${id}`);
    if (!node) return [];
    const { title, classification_code } = node.data;
    const classificationLabel = displayClassification(classification_code).label;
    return { caseNo: node.label, title: readText(title), classificationLabel };
  });
  const [caseInfo] = scope;
  // For a single case `scope` stays unset, and by that `exportGraph` picks the file name. Without
  // any case found, this returns undefined.
  if (!caseInfo || !isCrossCase) return caseInfo && { graph, omittedRecords, caseInfo };
  // The overall marking follows the records left after filtering, not the list of selected cases.
  const classificationLabel = resolveCaseScopeClassification({
    db,
    caseIds: graph.nodes.flatMap(casesOfRecord),
    getClassificationDisplay: displayClassification,
  });
  const title = countOf(scope.length, 'selected case');
  const allCases = { caseNo: 'MULTI-CASE', title, classificationLabel };
  return { graph, omittedRecords, scope, caseInfo: allCases, cases: connections.cases };
}

/** The cases whose marking a printed record needs. Phones and e-mail addresses belong to everyone who has them. */
const casesOfRecord = ({ data, linkedCases }: GraphNode): readonly unknown[] =>
  data.case_id ? [data.case_id] : linkedCases.map(({ id }) => id);

/** Keeps the types that the page shows. A request without any known type means all. */
function keepTypes(graph: GraphData, given: unknown): GraphData {
  const wanted = readList(given).map((type) => readText(type).toLowerCase());
  // Filtering the known types drops unknown names and duplicates: ['Case', 'foo'] leaves just
  // `case`, while ['foo'] leaves nothing, and the graph passes unfiltered.
  const types: readonly GraphNodeType[] = GRAPH_NODE_TYPES.filter((type) => wanted.includes(type));
  return types.length ? keepNodes(graph, ({ type }) => types.includes(type)) : graph;
}

/** Keeps these nodes, and what joins them. */
function keepNodes({ nodes, edges }: GraphData, isKept: (node: GraphNode) => boolean): GraphData {
  const kept = nodes.filter(isKept);
  const ids = new Set(kept.map(({ id }) => id));
  // An edge needs both ends, since the diagram looks up the position of each without a check.
  return { nodes: kept, edges: edges.filter(({ source, target }) => ids.has(source) && ids.has(target)) };
}
