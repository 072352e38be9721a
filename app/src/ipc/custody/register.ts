/*
 * Registers the whole custody area in one call, handing the same context to the physical item,
 * protocol and PDF export handlers in turn.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerCustodyProtocolHandlers } from './custody-handlers.ts';
import { registerCustodyPdfExportHandler } from './pdf/custody-pdf-export-handler.ts';
import { registerPhysicalItemHandlers } from './physical-item-handlers.ts';

export function registerCustodyArea(context: IpcHandlerContext): void {
  registerPhysicalItemHandlers(context);
  registerCustodyProtocolHandlers(context);
  registerCustodyPdfExportHandler(context);
}
