import { createReadStream, createWriteStream, existsSync, realpathSync } from 'node:fs';
import { mkdir, readdir, stat, utimes } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { QelError } from '../../shared/errors.ts';
import { captureArtifactPathIdentity } from '../files/artifact-path-identity.ts';
import { flushFolder } from '../files/durable-json.ts';
import { isDescendantPath, targetPathKey } from '../files/paths.ts';
import { protectOriginal } from '../files/protect-original.ts';
import { removeFile } from '../files/rename-remove.ts';
import { ensureManagedDirectory } from './managed-directories.ts';

export interface EvidenceRootMigration {
  /** False when there was nothing to copy. */
  readonly migrated: boolean;
  readonly fromRoot: string;
  readonly toRoot: string;
}

/**
 * Copies an evidence root from outside into managed storage; the old one stays as it is. A run that was interrupted
 * is simply repeated.
 */
export async function migrateLegacyEvidenceRoot({
  currentRoot,
  targetRoot,
  platform = process.platform,
}: {
  readonly currentRoot: string;
  readonly targetRoot: string;
  readonly platform?: NodeJS.Platform;
}): Promise<EvidenceRootMigration> {
  const fromRoot = resolve(currentRoot);
  const toRoot = ensureManagedDirectory(targetRoot);
  if (!existsSync(fromRoot)) return { migrated: false, fromRoot, toRoot };

  // The real paths, since the old root may be a link to a folder above the new one.
  const source = realpathSync.native(fromRoot);
  const target = realpathSync.native(toRoot);
  if (targetPathKey(source) === targetPathKey(target)) return { migrated: false, fromRoot, toRoot };
  if (isDescendantPath(source, target)) {
    throw new QelError(
      'UNSAFE_EVIDENCE_ROOT',
      `The evidence root ${fromRoot} cannot be copied into managed storage, because it contains ${toRoot}. Move the evidence to a folder of its own and choose that folder.`,
    );
  }
  await copyFolder(fromRoot, toRoot, platform);
  return { migrated: true, fromRoot, toRoot };
}

async function copyFolder(from: string, to: string, platform: NodeJS.Platform): Promise<void> {
  captureArtifactPathIdentity(to); // Refuses a link in the place of a folder.
  await mkdir(to, { recursive: true });
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const copy = entry.isDirectory() ? copyFolder : copyFile;
    await copy(join(from, entry.name), join(to, entry.name), platform);
  }
  flushFolder(to);
}

/** The copy is on disk before the database names it. */
async function copyFile(from: string, to: string, platform: NodeJS.Platform): Promise<void> {
  await removeFile(to);
  await pipeline(createReadStream(from), createWriteStream(to, { flags: 'wx', flush: true }));
  const { atime, mtime } = await stat(from);
  await utimes(to, atime, mtime);
  protectOriginal(to, platform);
}
