import type { IpcHandlerContext } from '../handler-context.ts';
import { registerMapHandlers } from './map-handlers.ts';
import { registerMapPlanHandlers } from './plan-handlers.ts';

export function registerMapArea(context: IpcHandlerContext): void {
  registerMapHandlers(context);
  registerMapPlanHandlers(context);
}
