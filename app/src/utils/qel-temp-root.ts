import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { APP_DATA_FOLDER_NAME } from '../shared/app-meta.ts';
import { appLocalPaths } from './app-local-paths.ts';
import { launchOptions } from './launch-options.ts';

/** The folder for everything temporary, created when it is missing. */
export function getQelTempRoot(): string {
  const followsLocalRoot = process.platform === 'win32' || launchOptions.local;
  const folder = followsLocalRoot ? join(appLocalPaths().root, 'staging') : stagingIn(tmpdir());
  // Copies of evidence lie here: on a shared computer they are nobody else's business.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** The host makes this folder its temporary folder; asked again, it must not go one level deeper. */
function stagingIn(temporary: string): string {
  const ownFolder = join(APP_DATA_FOLDER_NAME, 'staging');
  return temporary.endsWith(ownFolder) ? temporary : join(temporary, ownFolder);
}
