import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { appLocalPaths } from './app-local-paths.ts';

/** The folder for everything temporary, created when it is missing. */
export function getQelTempRoot(): string {
  // In the system's own temporary folder, the first user of a computer would shut out all others.
  const folder = join(appLocalPaths().root, 'staging');
  // Copies of evidence lie here: on a shared computer they are nobody else's business.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
