import { randomUUID } from 'node:crypto';
import { linkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { removeFileSync } from '../../../utils/files/index.ts';

/**
 * Whether files in the folder keep their id through a rename. FAT and exFAT renumber them, and are recognised by
 * their lack of hard links. A folder that can't be probed counts as unstable.
 */
export function hasStableFileIds(folder: string): boolean {
  const probe = join(folder, `.qel-id-probe-${randomUUID()}`);
  const link = `${probe}.link`;
  try {
    writeFileSync(probe, '', { flag: 'wx' });
  } catch {
    return false;
  }
  try {
    linkSync(probe, link);
    return true;
  } catch {
    return false;
  } finally {
    for (const file of [link, probe]) removeFileSync(file);
  }
}
