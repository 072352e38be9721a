import { join } from 'node:path';
import { listFileTree } from '../file-inventory.ts';
import type { BackupContribution } from './backup-part.ts';

/** Lists a managed folder whole. `label` begins the messages about its files: "Export workspace". */
export async function listManagedFolder(
  dataDir: string,
  folder: string,
  label: string,
): Promise<Required<Omit<BackupContribution, 'meta'>>> {
  const tree = await listFileTree(join(dataDir, folder));
  return {
    folders: tree.folders.map((path) => `${folder}/${path}`),
    files: tree.files.map(({ path, sizeBytes }) => ({
      path: `${folder}/${path}`,
      source: join(dataDir, folder, path),
      sizeBytes,
      sha256: null,
      changed: `${label} copy verification failed.`,
      unreadable: `${label} could not be copied.`,
    })),
  };
}
