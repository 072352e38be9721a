import { lstatSync, type Stats } from 'node:fs';
import { dirname } from 'node:path';
import { offlineMapError } from './offline-map-error.ts';

/** Refuses an absolute path that leads through a link or a junction. Returns its stats, or undefined if it is missing. */
export function assertPlainPath(path: string): Stats | undefined {
  const parent = dirname(path);
  if (parent !== path && !assertPlainPath(parent)) return undefined;
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (stats?.isSymbolicLink()) throw offlineMapError('map_path_link');
  return stats;
}
