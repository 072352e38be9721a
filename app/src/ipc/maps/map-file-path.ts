import { join, resolve } from 'node:path';
import { isInside } from '../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../utils/storage/managed-storage.ts';

/** The folders of the data folder that hold files of maps, and what messages call such a file. */
const SUBJECTS = { 'map-snapshots': 'Incident Map snapshot', 'map-plans': 'Building-plan source' } as const;
export type MapFolder = keyof typeof SUBJECTS;

/** The absolute path of a recorded file. Throws for one that leaves its folder or has a link on its way. */
export function resolveMapFile(dataDir: string, folder: MapFolder, relativePath: string): string {
  const root = join(dataDir, folder);
  const path = resolve(dataDir, relativePath.replaceAll('\\', '/'));
  if (!isInside(root, path)) throw new Error(`${SUBJECTS[folder]} path escapes managed storage.`);
  const checked = validateCanonicalManagedPath(root, path);
  if (!checked.ok) throw new Error(checked.reason);
  return path;
}
