/*
 * Answers the requests for reconstruction sessions, event corrections and column templates. Each
 * handler reads the ids or texts from the payload, calls the database and returns its result, or a
 * plain confirmation where there is none to give. Deleting a session is the exception: it goes to
 * the shared removal, which also deals with files.
 */
import { reconChannels } from '../../shared/channels/recon.ts';
import { readId, readText, sentText } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { reconLogger } from './recon-log.ts';
import type { RemoveRecord } from './remove-record.ts';

const DONE = { ok: true } as const;

/** Sessions, corrections of events, and column templates. */
export function registerReconSessionHandlers(
  { attach, caseDb: { ensureDb } }: Pick<IpcHandlerContext, 'attach' | 'caseDb'>,
  remove: RemoveRecord,
): void {
  // The actor comes from the call and not from the payload, so a request can't name someone else
  // as the author of a change. ensureDb is called within each handler, so a request works on the
  // database that is open at that time.
  attach(reconChannels, {
    'recon:sessionList': (payload) => {
      const caseId = readId(payload.caseId);
      const sessions = ensureDb().listReconSessions(caseId);
      reconLogger.info('Listed reconstruction sessions', { caseId, count: sessions.length });
      return sessions;
    },

    'recon:sessionCreate': ({ caseId, payload }, { actor }) => ({
      ok: true,
      id: ensureDb().createReconSession(readId(caseId), payload, actor),
    }),

    'recon:sessionGet': (payload) => {
      const sessionId = readId(payload.sessionId);
      const session = ensureDb().getReconSession(sessionId);
      // A session that isn't found is logged with a null case and returned as it came, without an
      // error.
      reconLogger.info('Loaded reconstruction session', { sessionId, caseId: session?.caseId ?? null });
      return session;
    },

    'recon:sessionUpdate': ({ sessionId, patch }, { actor }) => ({
      ok: true,
      ...ensureDb().updateReconSession(readId(sessionId), patch, actor),
    }),

    'recon:sessionDelete': (payload, { actor }) => {
      const sessionId = readId(payload.sessionId);
      // Read before the removal, since the session can't tell its case afterwards. An unknown
      // session gives null here, and the removal decides what to do with it.
      const caseId = ensureDb().getReconSession(sessionId)?.caseId ?? null;
      reconLogger.info('Deleting reconstruction session', { sessionId, caseId });
      return remove({ sessionId, expected: payload.expected }, actor);
    },

    'recon:eventUpdate': ({ eventId, patch }, { actor }) => ({
      ok: true,
      ...ensureDb().updateReconEvent(readId(eventId), patch, actor),
    }),

    'recon:templateList': ({ category }) => ensureDb().listMappingTemplates(readText(category)),

    'recon:templateSave': ({ name, category, mappedHeaders, dateOrder }, { actor }) => {
      // A name that wasn't sent goes on as an empty text, so the database layer gets a string in
      // either case.
      const template = { name: sentText(name) ?? '', category: readText(category), mappedHeaders, dateOrder };
      ensureDb().saveMappingTemplate(template, actor);
      return DONE;
    },

    'recon:templateDelete': ({ name }, { actor }) => {
      ensureDb().deleteMappingTemplate(sentText(name) ?? '', actor);
      return DONE;
    },
  });
}
