import type { IpcHandlerContext } from '../handler-context.ts';
import { registerIncidentMapLockHandler } from './lock/lock-handler.ts';
import { registerMapHandlers } from './map-handlers.ts';
import { registerIncidentMapExportHandler } from './notes/export-handler.ts';
import { registerMapPlanHandlers } from './plan-handlers.ts';

export function registerMapArea(context: IpcHandlerContext): void {
  registerMapHandlers(context);
  registerMapPlanHandlers(context);
  registerIncidentMapLockHandler(context);
  registerIncidentMapExportHandler(context);
}
