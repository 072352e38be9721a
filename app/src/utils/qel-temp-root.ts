import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { appLocalPaths } from './app-local-paths.ts';

/** The folder for everything temporary, created when it is missing. */
export function getQelTempRoot(): string {
  // Not the system's temporary folder: there, the first user's folder would lock out all others.
  const folder = join(appLocalPaths().root, 'staging');
  // Private to the user, because it holds copies of evidence.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
