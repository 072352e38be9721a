/*
 * Answers the page's requests about the logs of a reconstruction: listing, importing, previewing,
 * parsing, changing and removing them, reading their events, exporting a summary and showing
 * diagnostics. Ids pass through `readId` before they reach the database, the workers or the
 * import. Small queries run directly on the database, while event lists and changes of a clock
 * offset go to the workers. An expected failure of an update comes back as a refusal, and other
 * errors reject the call.
 */
import { getSessionDiagnostics } from '../../media/media-diagnostics.ts';
import { closedReconChannels, reconChannels } from '../../shared/channels/recon.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { normalizeReconSourceCategory } from '../../shared/recon/source-categories.ts';
import { readId, readRecord } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { exportReconSummary } from './export-summary.ts';
import { importReconSource, type LogContext, refusalOf } from './import-log.ts';
import { parseReconSource, previewReconSource, SOURCE_NOT_FOUND } from './parse-log.ts';
import { reconLogger } from './recon-log.ts';
import type { RemoveRecord } from './remove-record.ts';

const DONE = { ok: true } as const;

/** Logs and their events. No path comes from the page. */
export function registerReconSourceHandlers(
  context: LogContext &
    Pick<IpcHandlerContext, 'attach' | 'printer' | 'settings'> & { readonly remove: RemoveRecord },
): void {
  // The database is looked up when a request needs it, not at registration. `ensureDb` is called
  // without `caseDb` as its `this`, so it must not rely on one.
  const {
    attach,
    workers,
    remove,
    caseDb: { ensureDb },
  } = context;

  attach(reconChannels, {
    'recon:sourceList': ({ sessionId }) => ensureDb().listReconSources(readId(sessionId)),

    'recon:sourceAdd': ({ sessionId, category }, call) =>
      importReconSource(context, call, {
        sessionId: readId(sessionId),
        category: normalizeReconSourceCategory(category),
      }),

    'recon:sourceGetPreview': ({ sourceId, candidateMapping }) =>
      previewReconSource(context, readId(sourceId), candidateMapping),

    'recon:parseSource': ({ sessionId, sourceId, candidateMapping }, call) =>
      parseReconSource(context, call, {
        sessionId: readId(sessionId),
        sourceId: readId(sourceId),
        candidateMapping,
      }),

    'recon:sourceUpdate': async (payload, { actor }) => {
      const sourceId = readId(payload.sourceId);
      const patch = readRecord(payload.patch);
      if (!ensureDb().getReconSourceRow(sourceId)) return SOURCE_NOT_FOUND;
      // The `await` has to stay inside the `try`, or a rejection from the worker would pass by the
      // `catch`. The key's presence decides the path, so even an offset of 0 or null goes to the
      // worker.
      try {
        // A new clock offset moves every event of the log.
        if ('timeOffsetSeconds' in patch) await workers.write('updateSource', { sourceId, patch, actor });
        else ensureDb().updateReconSource(sourceId, patch, actor);
        return DONE;
      } catch (error) {
        // This one code becomes an answer that carries the error's message. Any other error goes
        // on to the caller.
        if (codeOf(error) !== 'RECON_ANALYST_WORK_PRESERVED') throw error;
        return refusalOf(messageOf(error));
      }
    },

    'recon:sourceRemove': ({ sourceId }, { actor }) => remove({ sourceId: readId(sourceId) }, actor),

    async 'recon:eventList'(payload) {
      const sessionId = readId(payload.sessionId);
      const includeExcluded = Boolean(payload.includeExcluded);
      const db = ensureDb();
      if (payload.eventId !== undefined) {
        const event = db.getReconEvent(readId(payload.eventId));
        // An event of another session is answered like a missing one, with an empty list.
        // `includeExcluded` plays no part here.
        return event?.sessionId === sessionId ? [event] : [];
      }
      // Only a literal `true` asks for the packed form. Of the two worker reads, only that one
      // takes a source id.
      if (payload.columns !== true) return workers.read('listEvents', { sessionId, includeExcluded });
      const sourceId = readId(payload.sourceId) || undefined;
      return workers.read('packEvents', { sessionId, includeExcluded, sourceId });
    },

    'recon:exportPdf': ({ sessionId }, call) => exportReconSummary(context, call, readId(sessionId)),

    'recon:getDiagnostics': () => ({
      ok: true,
      entries: getSessionDiagnostics(),
      logPath: reconLogger.getDiagnostics().currentLog,
    }),
  });
  // A path in the payload is never read. The caller gets a refusal as a regular answer.
  attach(closedReconChannels, {
    'recon:sourceAddByPath': () => refusalOf('Use the secure import dialog to add reconstruction sources.'),
  });
}
