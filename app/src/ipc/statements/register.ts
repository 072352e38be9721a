import type { IpcHandlerContext } from '../handler-context.ts';
import { registerStatementDraftHandlers } from './draft-handlers.ts';

export function registerStatementArea(context: IpcHandlerContext): void {
  registerStatementDraftHandlers(context);
}
