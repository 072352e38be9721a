import { endConnectionWorker } from '../../db/graph/connection-jobs.ts';
import { graphChannels } from '../../shared/channels/graph.ts';
import { readId, readText } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { guardExport } from '../outputs/export-guard.ts';
import { findCaseConnections } from './case-connections.ts';
import { exportGraph } from './graph-export.ts';
import { readGraphScope } from './graph-scope.ts';

export function registerGraphArea(context: IpcHandlerContext): void {
  const { ensureDb } = context.caseDb;
  context.sessionHooks.onSignedOut(endConnectionWorker);
  context.attach(graphChannels, {
    // The database may be closed while its connections are found. `ensureDb` then refuses the request.
    'graph:getCaseData': async ({ caseId }) => {
      const connections = await findCaseConnections(ensureDb());
      return ensureDb().getCaseGraph(readId(caseId), connections);
    },
    'graph:getAllData': async (request) => {
      const connections = await findCaseConnections(ensureDb());
      const scope = { ...readGraphScope(request), anchorNodeId: readText(request.anchorNodeId) };
      return ensureDb().getCrossCaseGraph(scope, connections);
    },
    'graph:createLink': (request, { actor }) => ensureDb().createGraphLink(request, actor),
    'graph:deleteLink': ({ linkId }, { actor }) => ensureDb().deleteGraphLink(linkId, actor),
    'graph:exportPdf': (request, call) =>
      guardExport(context, call, (guard) => exportGraph(context, call, guard, request)),
  });
}
