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

/** Matches the names from `candidatePathFor`. Recovery deletes no other file beside a final name. */
export const CANDIDATE_NAME = /^\.qel-copy-[0-9a-f-]{36}-\d+\.partial$/i;

/** The hidden name of a job's n-th copy: in the destination's folder, so that publishing is only a rename. */
export function candidatePathFor(destPath: string, captureId: string, index: number): string {
  if (!CAPTURE_ID.test(captureId) || !Number.isSafeInteger(index) || index < 0) {
    throw new Error('Invalid capture operation identity.');
  }
  return join(dirname(destPath), `.qel-copy-${captureId}-${index}.partial`);
}

/** Creates a folder with its parents, and verifies that the existing parents were not swapped meanwhile. */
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

/** Deletes a file only if it still has the recorded file id. Its content may have changed. */
export function removeOwnedDestination(identity: ArtifactPathIdentity, path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) return;
  removeFileSync(path, { verify: () => assertArtifactPathIdentity(identity, path) });
}

/** Deletes the candidates that still have their recorded identity. Returns the errors for the others. */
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

/** Whether two paths are equal after normalising; ignores letter case on Windows. */
export const isSamePath = (one: string, other: string): boolean =>
  targetPathKey(one) === targetPathKey(other);
