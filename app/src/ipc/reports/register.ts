import type { IpcHandlerContext } from '../handler-context.ts';
import { registerTimelineExportHandlers } from './timeline-export-handlers.ts';

export function registerReportArea(context: IpcHandlerContext): void {
  registerTimelineExportHandlers(context);
}
