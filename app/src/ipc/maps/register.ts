/*
 * Registers the handlers of the map area, then watches the map configuration and tells the windows
 * of a change. The watch polls once a second and keeps the last configuration it saw. Quitting
 * ends the watch first and then closes the offline maps.
 */
import { isDeepStrictEqual } from 'node:util';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerGlobalHeatExportHandler } from './heat/export-handler.ts';
import { registerIncidentMapLockHandler } from './lock/lock-handler.ts';
import { registerMapHandlers } from './map-handlers.ts';
import { registerIncidentMapExportHandler } from './notes/export-handler.ts';
import { registerOfflineMapHandlers } from './offline-map-handlers.ts';
import { registerMapPlanHandlers } from './plan-handlers.ts';

/** Another instance may change the maps of this workstation, too. */
const CHECK_EVERY_MS = 1000;

export function registerMapArea(context: IpcHandlerContext): void {
  registerMapHandlers(context);
  registerMapPlanHandlers(context);
  registerIncidentMapLockHandler(context);
  registerIncidentMapExportHandler(context);
  registerGlobalHeatExportHandler(context);
  registerOfflineMapHandlers(context);
  const stopWatch = watchConfiguration(context);
  context.beforeQuit(() => {
    stopWatch();
    return context.maps.offline.close();
  });
}

/** Tells every window when maps come from somewhere else. Returns a function that ends the watch. */
function watchConfiguration({ maps, shell }: Pick<IpcHandlerContext, 'maps' | 'shell'>): () => void {
  let known = maps.configuration();
  // Unreferenced, so that the timer alone doesn't keep the process running.
  const timer = setInterval(() => {
    const current = maps.configuration();
    // Compared by content: a new object with equal values sends nothing.
    if (isDeepStrictEqual(current, known)) return;
    // Set before sending, so that a `send` that throws doesn't bring the same message again a
    // second later.
    known = current;
    for (const window of shell.windows) window.send('maps:changed', current);
  }, CHECK_EVERY_MS).unref();
  return () => clearInterval(timer);
}
