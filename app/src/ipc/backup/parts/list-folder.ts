import { join } from 'node:path';
import { listFileTree } from '../file-inventory.ts';
import type { BackupContribution } from './backup-part.ts';

/** Whether the path lies in a folder, or names a file, that gets its final name only when it is complete. */
const isUnfinished = (path: string): boolean => /(^|\/)\.[^/]+\.partial(-[\w-]+)?(\/|$)/.test(path);

/** Lists a managed folder whole. `label` begins the messages about its files: "Export workspace". */
export async function listManagedFolder(
  dataDir: string,
  folder: string,
  label: string,
): Promise<Required<Pick<BackupContribution, 'files' | 'folders'>>> {
  const tree = await listFileTree(join(dataDir, folder));
  return {
    folders: tree.folders.filter((path) => !isUnfinished(path)).map((path) => `${folder}/${path}`),
    files: tree.files
      .filter(({ path }) => !isUnfinished(path))
      .map(({ path, sizeBytes }) => ({
        path: `${folder}/${path}`,
        source: join(dataDir, folder, path),
        sizeBytes,
        sha256: null,
        changed: `${label} copy verification failed.`,
        unreadable: `${label} could not be copied.`,
        mayBeGone: true,
      })),
  };
}
