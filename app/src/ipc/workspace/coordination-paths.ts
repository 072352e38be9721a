import { join, resolve } from 'node:path';

export const COORDINATION_DIR_NAME = '.qel-coordination';

/** The files through which processes that share a directory coordinate. */
export interface CoordinationPaths {
  readonly dataDir: string;
  /** One lease file for each running instance. */
  readonly instances: string;
  /** The lock: a folder, since only one process can create it. */
  readonly maintenance: string;
  readonly maintenanceOwner: string;
  /** Stale leases and locks of crashed processes; kept for a day. */
  readonly stale: string;
}

export function getPaths(dir: string): CoordinationPaths {
  const dataDir = resolve(dir);
  const root = join(dataDir, COORDINATION_DIR_NAME);
  const maintenance = join(root, 'maintenance.lock');
  return {
    dataDir,
    instances: join(root, 'instances'),
    maintenance,
    maintenanceOwner: join(maintenance, 'owner.json'),
    stale: join(root, 'stale'),
  };
}
