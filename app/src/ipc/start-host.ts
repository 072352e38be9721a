/*
 * Brings the host up in one pass: it resolves the shared data folder, registers this instance on
 * it, and lets three recoveries finish before the maps, the IPC services and the main window are
 * built on that folder. Parts that need shutting down hand their undo to the caller through
 * `atEnd` as they come up, so if a later step throws, the caller already holds the undos for what
 * was started before it.
 */
import { join } from 'node:path';
import type { MapGateway } from '../maps/map-gateway.ts';
import { openMaps } from '../maps/open-maps.ts';
import { APP_BUILD_LABEL, APP_VERSION } from '../shared/app-meta.ts';
import type { Shell, ShellWindow } from '../shell/shell.ts';
import type { AppLocalPaths } from '../utils/app-local-paths.ts';
import { logFor } from '../utils/rolling-log.ts';
import { initSharedDataPath } from '../utils/workspace/shared-data-path.ts';
import { recoverInterruptedRestore } from './backup/restore/recovery.ts';
import { registerIpcHandlers } from './handlers.ts';
import { openOfflineMaps } from './maps/open-offline-maps.ts';
import { recoverInterruptedEncryptionChange } from './workspace/encryption/case-db-security.ts';
import { createMainWindow } from './workspace/main-window.ts';
import { recoverInterruptedWorkspaceReset } from './workspace/recovery/workspace-reset.ts';
import { CASE_DB } from './workspace/workspace-folders.ts';
import { registerWorkspaceInstance } from './workspace/workspace-maintenance-coordinator.ts';

/** What has to be shut down at the end. */
export type HostPart =
  'background work' | 'pending work' | 'case database' | 'system log' | 'user database' | 'workspace lease';

interface Needs {
  readonly shell: Shell;
  readonly local: AppLocalPaths;
  /** Undefined if no map gateway is set up. */
  readonly mapGateway: MapGateway | undefined;
  readonly quit: () => void;
  readonly atEnd: (part: HostPart, undo: () => unknown) => void;
}

/** Probes the workspace, registers the handlers and opens the window, in that order. */
export async function startHost({ shell, local, mapGateway, quit, atEnd }: Needs): Promise<ShellWindow> {
  const dataDir = await initSharedDataPath();
  // The registration happens here and now, and its return value is the undo. It comes before the
  // recoveries, so they run with this instance already registered on the folder.
  atEnd('workspace lease', registerWorkspaceInstance(dataDir, { version: APP_VERSION }));
  await recoverInterruptedWorkspaceReset(dataDir);
  await recoverInterruptedRestore(dataDir);
  await recoverInterruptedEncryptionChange({ dataDir, dbPath: join(dataDir, CASE_DB) });
  logFor('main').info('Application starting.', {
    version: APP_VERSION,
    buildLabel: APP_BUILD_LABEL || null,
    dataDir,
    localStateDir: local.root,
    sessionDataDir: local.sessionData,
  });

  const maps = openMaps(shell, mapGateway, openOfflineMaps(dataDir));
  const services = registerIpcHandlers({ shell, dataDir, localStateDir: local.root, maps, quit });
  // These four are passed uncalled and run only when the caller shuts down.
  atEnd('pending work', services.stopPendingWork);
  atEnd('case database', services.closeDb);
  atEnd('system log', services.closeSystemLogDb);
  atEnd('user database', services.closeAuthDb);
  // Starting the watch blocks the host briefly, so do it while the browser is still starting.
  shell.onWorkstationLocked(() => {
    // The window list is read at the moment of the lock, so windows opened after this registration
    // are told too.
    for (const open of shell.windows) open.send('auth:workstationLocked', undefined);
  });
  const window = await createMainWindow(shell, maps);
  window.on('closed', quit);
  // Unlike the entries above, this call starts the work at once and registers what it returns.
  atEnd('background work', services.startBackgroundWork());
  // A rejection here reaches the caller with the window open and every undo registered.
  await window.assertAllowed();
  return window;
}
