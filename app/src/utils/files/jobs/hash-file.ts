/*
 * Hashes one file, or many in a single job. Both add up the sizes first, so that the tracker can
 * turn the bytes of each chunk into progress, and finish it only when all is read.
 */
import { statSync } from 'node:fs';
import { recentIdentities } from '../capture/file-identity.ts';
import { hashOpened } from '../capture/hash-opened.ts';
import type { JobWork } from './worker-job.ts';

export const hashFile: JobWork<'hashFile'> = async ({ filePath }, { throwIfCancelled, trackProgress }) => {
  const tracker = trackProgress(statSync(filePath).size);
  const onChunk = (bytes: number) => tracker.add(bytes);
  const { hash, sizeBytes, identity } = await hashOpened(filePath, { throwIfCancelled, onChunk });
  tracker.finish();
  // The stamp comes from the hashing itself, not from the earlier `statSync`.
  return { hash, sizeBytes, stamp: identity.stamp };
};

export const hashFiles: JobWork<'hashFiles'> = async ({ filePaths }, { throwIfCancelled, trackProgress }) => {
  // A missing file throws here, before any is hashed.
  const tracker = trackProgress(filePaths.reduce((sum, path) => sum + statSync(path).size, 0));
  const onChunk = (bytes: number) => tracker.add(bytes);
  const hashes: string[] = [];
  const identities = recentIdentities();
  // One after another, which keeps the hashes in the order of the paths.
  for (const path of filePaths) {
    hashes.push((await hashOpened(path, { throwIfCancelled, onChunk }, identities)).hash);
  }
  tracker.finish();
  return { hashes };
};
