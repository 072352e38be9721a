import { statfsSync } from 'node:fs';

/** What this user may still write to a folder's volume, or null where nobody can tell, as on some network volumes. */
export function freeBytes(folder: string): bigint | null {
  try {
    const { bavail, bsize } = statfsSync(folder, { bigint: true });
    return bavail * bsize;
  } catch {
    return null;
  }
}
