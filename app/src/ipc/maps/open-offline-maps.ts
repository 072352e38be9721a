/*
 * Opens the offline map store in a folder next to the data folder: for /srv/qel/data it is
 * /srv/qel/offline-maps. The store gets its lock from here, and one coordinator serves all its
 * calls.
 */
import { dirname, join } from 'node:path';
import { initializeOfflineMaps, type OfflineMapStore } from '../../maps/offline-map-store.ts';
import { assertPlainPath } from '../../maps/plain-path.ts';
import { readPublisherKeys } from '../../maps/publisher-keys.ts';
import { APP_VERSION, IS_PACKAGED } from '../../shared/app-meta.ts';
import { getPaths } from '../workspace/coordination-paths.ts';
import { WorkspaceMaintenanceCoordinator } from '../workspace/workspace-maintenance-coordinator.ts';

/** The offline maps of this workstation lie beside the shared workspace folder and have locks of their own. */
export function openOfflineMaps(dataDir: string): OfflineMapStore {
  const coordinator = new WorkspaceMaintenanceCoordinator();
  return initializeOfflineMaps({
    root: join(dirname(dataDir), 'offline-maps'),
    appVersion: APP_VERSION,
    keys: readPublisherKeys(process.env, { isPackaged: IS_PACKAGED }),
    withLock(folder, operation, work) {
      // Every coordination path of the folder is checked before the lock is taken, so a refused
      // path throws before the work starts.
      for (const path of Object.values(getPaths(folder))) assertPlainPath(path);
      return coordinator.withMaintenance(folder, operation, work);
    },
  });
}
