import type { IpcHandlerContext } from '../handler-context.ts';
import { registerReconClipHandlers } from './clip-handlers.ts';
import { registerReconMapClipHandlers } from './map-clip-handlers.ts';
import { createReconWorkers } from './recon-workers.ts';
import { registerReconSessionHandlers } from './session-handlers.ts';
import { registerReconSourceHandlers } from './source-handlers.ts';

export function registerReconArea(context: IpcHandlerContext): void {
  const workers = createReconWorkers(context);
  registerReconSessionHandlers(context, workers);
  registerReconSourceHandlers({ ...context, workers });
  registerReconClipHandlers(context);
  registerReconMapClipHandlers(context);
}
