/*
 * Registers the handlers of the case area and ties the evidence reader to the session and the
 * database: it is ended on sign-out and before the case database closes.
 */
import { evidenceReader } from '../../db/evidence/evidence-jobs.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerCaseHandlers } from './case-handlers.ts';
import { registerCaseLifecycleHandlers } from './case-lifecycle-handlers.ts';
import { registerEntityPhotoHandlers } from './entity-photo-handlers.ts';
import { registerPartyHandlers } from './party-handlers.ts';

export function registerCaseArea(context: IpcHandlerContext): void {
  registerCaseHandlers(context);
  registerPartyHandlers(context);
  registerEntityPhotoHandlers(context);
  registerCaseLifecycleHandlers(context);
  // `end` is handed over without its object here and below.
  context.sessionHooks.onSignedOut(evidenceReader.end);
  context.caseDb.beforeClose(evidenceReader.end);
}
