import { lstatSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { targetPathKey } from '../paths.ts';
import { removeFileSync } from '../rename-remove.ts';
import type { CaptureCandidate } from './captures.ts';
import { identityChanged } from './file-identity.ts';

const CAPTURE_ID = /^[0-9a-f-]{36}$/i;

/** The names that `candidatePathFor` gives; recovery removes nothing else beside a final name. */
export const CANDIDATE_NAME = /^\.qel-copy-[0-9a-f-]{36}-\d+\.partial$/i;

/** The hidden name of a job's n-th copy. It lies beside its final name, so that publishing is a change of name. */
export function candidatePathFor(destPath: string, captureId: string, index: number): string {
  if (!CAPTURE_ID.test(captureId) || !Number.isSafeInteger(index) || index < 0) {
    throw new Error('Invalid capture operation identity.');
  }
  return join(dirname(destPath), `.qel-copy-${captureId}-${index}.partial`);
}

/** Creates what is missing of a folder, and proves that nobody moved the rest of it meanwhile. */
export function ensureDirectory(directory: string): ArtifactPathIdentity {
  const before = captureArtifactPathIdentity(directory, { allowVolumeRoot: true });
  if (!before.exists) mkdirSync(directory, { recursive: true });
  const now = captureArtifactPathIdentity(directory, { allowVolumeRoot: true });
  const isSame =
    isExistingDirectoryIdentity(now) &&
    before.volumeRoot?.ino === now.volumeRoot?.ino &&
    before.parents.every(({ dev, ino }, index) => {
      const folder = now.parents[index];
      return folder?.dev === dev && folder.ino === ino;
    });
  if (!isSame) throw identityChanged('The copy directory changed during preparation.');
  return now;
}

/** Deletes a file only while it is the one recorded; it may have been written to since. */
export function removeOwnedDestination(identity: ArtifactPathIdentity, path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) return;
  removeFileSync(path, { verify: () => assertArtifactPathIdentity(identity, path) });
}

/** Deletes the candidates that are still the files recorded; answers what went wrong with the others. */
export function cleanupCapturedFiles(
  captures: readonly Pick<CaptureCandidate, 'candidatePath' | 'candidateIdentity'>[],
): unknown[] {
  return captures.flatMap(({ candidatePath, candidateIdentity }) => {
    try {
      removeOwnedDestination(candidateIdentity.identity, candidatePath);
      return [];
    } catch (error) {
      return codeOf(error) === 'ENOENT' ? [] : [error];
    }
  });
}

/** Whether a path named twice means one file, however it is written. */
export const isSamePath = (one: string, other: string): boolean =>
  targetPathKey(one) === targetPathKey(other);
