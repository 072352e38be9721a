import { lstatSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { flushFolder } from './durable-json.ts';

/** How many names `findNameAside` tries. */
const MAX_NAME_ATTEMPTS = 100;

/** Whether anything exists under this name, including a dangling link. */
export const isNameTaken = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** A free name beside a file or folder that is to be moved out of the way, or null when all are taken. */
export function findNameAside(path: string, prefix: string): string | null {
  // Shortened, or the new name could exceed the file system's limit.
  const name = [...basename(path)].slice(0, 40).join('');
  for (let attempt = 0; attempt < MAX_NAME_ATTEMPTS; attempt++) {
    const aside = join(dirname(path), `${prefix}-${attempt}-${name}`);
    if (!isNameTaken(aside)) return aside;
  }
  return null;
}

/** Flushes the folders of these paths, so that their renames and removals survive a power cut. */
export function flushNames(paths: readonly string[]): void {
  for (const folder of new Set(paths.map((path) => dirname(path)))) {
    if (isNameTaken(folder)) flushFolder(folder);
  }
}
