/*
 * Registers the handlers for statement drafts and for statement files, giving both the same
 * context object.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerStatementDraftHandlers } from './draft-handlers.ts';
import { registerStatementFileHandlers } from './file-handlers.ts';

export function registerStatementArea(context: IpcHandlerContext): void {
  registerStatementDraftHandlers(context);
  registerStatementFileHandlers(context);
}
