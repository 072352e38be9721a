/*
 * Sets up the reconstruction handlers. The order follows the needs: removal runs its job through
 * the workers, and three of the handler groups use the removal. Create the workers once only,
 * since each creation registers its own stops for quitting and maintenance.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerReconClipHandlers } from './clip-handlers.ts';
import { registerReconMapClipHandlers } from './map-clip-handlers.ts';
import { createReconWorkers } from './recon-workers.ts';
import { createReconRemoval } from './remove-record.ts';
import { registerReconSessionHandlers } from './session-handlers.ts';
import { registerReconSourceHandlers } from './source-handlers.ts';

export function registerReconArea(context: IpcHandlerContext): void {
  const workers = createReconWorkers(context);
  const remove = createReconRemoval(context, workers);
  registerReconSessionHandlers(context, remove);
  registerReconSourceHandlers({ ...context, workers, remove });
  registerReconClipHandlers({ ...context, remove });
  registerReconMapClipHandlers(context);
}
