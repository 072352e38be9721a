import { statfsSync } from 'node:fs';

/** The free bytes for this user on a folder's volume, or null if unknown, as on some network volumes. */
export function freeBytes(folder: string): bigint | null {
  try {
    const { bavail, bsize } = statfsSync(folder, { bigint: true });
    return bavail * bsize;
  } catch {
    return null;
  }
}
