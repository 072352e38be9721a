/*
 * Attaches the evidence area's handlers by handing one shared context to the intake, evidence and
 * save-as registrations in turn.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerEvidenceHandlers } from './evidence-handlers.ts';
import { registerEvidenceSaveAsHandlers } from './evidence-save-as-service.ts';
import { registerIntakeHandlers } from './intake/intake-handlers.ts';

export function registerEvidenceArea(context: IpcHandlerContext): void {
  registerIntakeHandlers(context);
  registerEvidenceHandlers(context);
  registerEvidenceSaveAsHandlers(context);
}
