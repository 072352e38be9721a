import { lstatSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { flushFolder } from './durable-json.ts';

/** Attempts to find a free name. */
const MOST_NAMES = 100;

/** Whether anything has this name, if only a link that leads nowhere. */
export const isNameTaken = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** A free name beside a file or folder that is to be moved out of the way, or null when all are taken. */
export function findNameAside(path: string, prefix: string): string | null {
  // With a long name whole, the new one could be longer than the file system allows.
  const name = [...basename(path)].slice(0, 40).join('');
  for (let attempt = 0; attempt < MOST_NAMES; attempt++) {
    const aside = join(dirname(path), `${prefix}-${attempt}-${name}`);
    if (!isNameTaken(aside)) return aside;
  }
  return null;
}

/** Makes the new names of these paths, or their absence, outlast a power cut. */
export function flushNames(paths: readonly string[]): void {
  for (const folder of new Set(paths.map((path) => dirname(path)))) {
    if (isNameTaken(folder)) flushFolder(folder);
  }
}
