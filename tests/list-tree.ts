import { readdirSync } from 'node:fs';
import { sep } from 'node:path';

/** The paths of everything below a folder, sorted, with "/" between the names on every system. */
export const listTree = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((path) => path.replaceAll(sep, '/'))
    .sort();
