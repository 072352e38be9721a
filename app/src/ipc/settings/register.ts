import type { IpcHandlerContext } from '../handler-context.ts';
import { registerSettingsHandlers } from './settings-handlers.ts';

export function registerSettingsArea(context: IpcHandlerContext): void {
  registerSettingsHandlers(context);
}
