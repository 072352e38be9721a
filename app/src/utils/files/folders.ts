import { existsSync, mkdirSync, promises } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { logFor } from '../rolling-log.ts';
import { type RetryOptions, removeFileSync, removeTree } from './rename-remove.ts';

/** Creates a folder with its parents. In managed storage use `ensureDirectory`, which refuses links. */
export function ensureDir(path: string): void {
  mkdirSync(path, { recursive: true });
}

/** For temporary files: a failure is logged, not thrown. */
export function removeFileIfExists(filePath: string): void {
  try {
    removeFileSync(filePath);
  } catch (error) {
    logFor('files').warn('A file could not be removed.', { code: codeOf(error) });
  }
}

/** Returns whether the folder was there and is now removed. A failure is logged, not thrown. */
export async function removeDirIfExists(path: string, options?: RetryOptions): Promise<boolean> {
  if (!existsSync(path)) return false;
  try {
    await removeTree(path, options);
    return true;
  } catch (error) {
    logFor('files').warn('A folder could not be removed.', { code: codeOf(error) });
    return false;
  }
}

/** The size of all files below a folder. Links and unreadable entries count as 0. */
export async function dirSizeBytes(folder: string): Promise<number> {
  let total = 0;
  for (const entry of await promises.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) total += await dirSizeBytes(path);
    else if (entry.isFile()) total += (await promises.lstat(path).catch(() => null))?.size ?? 0;
  }
  return total;
}
