/*
 * Wires up the IPC handlers for reports by passing one shared context to the registration
 * functions for case reports, timeline exports and page reports, in that order.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerCaseReportExportHandler } from './case-report/case-report-export-handler.ts';
import { registerPageReportHandlers } from './page-reports/page-report-handlers.ts';
import { registerTimelineExportHandlers } from './timeline-export-handlers.ts';

export function registerReportArea(context: IpcHandlerContext): void {
  registerCaseReportExportHandler(context);
  registerTimelineExportHandlers(context);
  registerPageReportHandlers(context);
}
