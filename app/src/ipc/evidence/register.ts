import type { IpcHandlerContext } from '../handler-context.ts';
import { registerEvidenceHandlers } from './evidence-handlers.ts';

export function registerEvidenceArea(context: IpcHandlerContext): void {
  registerEvidenceHandlers(context);
}
