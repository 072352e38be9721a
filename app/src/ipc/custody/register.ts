import type { IpcHandlerContext } from '../handler-context.ts';
import { registerCustodyProtocolHandlers } from './custody-handlers.ts';

export function registerCustodyArea(context: IpcHandlerContext): void {
  registerCustodyProtocolHandlers(context);
}
