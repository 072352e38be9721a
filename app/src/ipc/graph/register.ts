/*
 * Connects the graph channels to the functions that answer them. Each request asks `ensureDb` for
 * the case database anew, link changes are stored under the actor of the call, and the PDF export
 * runs inside `guardExport`.
 */
import { endGraphReader } from '../../db/graph/graph-jobs.ts';
import { graphChannels } from '../../shared/channels/graph.ts';
import { readId, readText } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { guardExport } from '../outputs/export-guard.ts';
import { exportGraph } from './graph-export.ts';
import { readGraphScope } from './graph-scope.ts';
import { readCaseGraph, readCrossCaseGraph } from './read-graph.ts';

export function registerGraphArea(context: IpcHandlerContext): void {
  const { ensureDb, beforeClose } = context.caseDb;
  // The reader is tied to two events, a sign-out and the closing of the case database, so that it
  // outlasts neither the session nor the database.
  context.sessionHooks.onSignedOut(endGraphReader);
  beforeClose(endGraphReader);
  context.attach(graphChannels, {
    'graph:getCaseData': ({ caseId }) => readCaseGraph(ensureDb(), readId(caseId)),
    'graph:getAllData': (request) =>
      readCrossCaseGraph(ensureDb(), {
        ...readGraphScope(request),
        anchorNodeId: readText(request.anchorNodeId),
      }),
    'graph:createLink': (request, { actor }) => ensureDb().createGraphLink(request, actor),
    'graph:deleteLink': ({ linkId }, { actor }) => ensureDb().deleteGraphLink(linkId, actor),
    'graph:exportPdf': (request, call) =>
      guardExport(context, call, (guard) => exportGraph(context, call, guard, request)),
  });
}
