import { chmodSync, lstatSync } from 'node:fs';
import {
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from './artifact-path-identity.ts';

/**
 * Refuses a staging folder that others can read. On Windows it lies in the user's own profile, whose access rights
 * new folders inherit.
 */
export async function assertPrivateStagingAccess(
  directory: string,
  { created }: { readonly created: boolean },
): Promise<void> {
  const identity = captureArtifactPathIdentity(directory);
  if (!isExistingDirectoryIdentity(identity)) throw new Error('Private staging is unavailable.');
  if (process.platform !== 'win32') {
    if (created) chmodSync(directory, 0o700);
    const { mode, uid } = lstatSync(directory);
    if (mode & 0o077 || uid !== process.getuid?.()) {
      throw new Error('Private staging permissions could not be verified.');
    }
  }
  assertArtifactPathIdentity(identity);
}
