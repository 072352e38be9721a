import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { appLocalPaths } from '../../utils/app-local-paths.ts';
import { removeTreeSync } from '../../utils/files/index.ts';

/** Removes this Windows user's playable copies of a case's clips. Throws if any of them stays. */
export function purgeCasePlaybackCache(caseId: number, cacheRoot = appLocalPaths().reconPlaybackCache): void {
  const folder = join(cacheRoot, 'cases', `case-${caseId}`);
  try {
    const found = lstatSync(folder, { throwIfNoEntry: false });
    if (!found) return;
    // Removing a link would leave the copies where it points.
    if (!found.isDirectory()) throw new Error('The cache of the case is not a plain folder.');
    removeTreeSync(folder);
  } catch (cause) {
    throw new QelError(
      'QEL_CASE_PURGE_CACHE_FAILED',
      'Case purge could not remove the current Windows profile playback cache. No case records were removed.',
      { cause },
    );
  }
}
