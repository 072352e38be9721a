import { randomUUID } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, linkSync, lstatSync, openSync, readdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { type ArtifactPathIdentity, assertArtifactPathIdentity } from '../artifact-path-identity.ts';
import { markFailure } from '../failure-flags.ts';
import { removeFileSync, renamePathSync, verifyOnRetry } from '../rename-remove.ts';
import { ensureDirectory, removeOwnedDestination } from './candidates.ts';

/** Whether this folder supports hard links and keeps file ids across renames. */
export function supportsHardLinks(directory: string, cache: Map<string, boolean> = new Map()): boolean {
  const folder = resolve(directory);
  const known = cache.get(folder) ?? probeHardLinks(folder);
  cache.set(folder, known);
  return known;
}

const PROBE_NAME = /^\.qel-link-probe-[0-9a-f-]{36}\.[abc]$/;

/** Removes probe files left by a crash. A probe running just now only falls back to publishing without links. */
export function removeProbes(folder: string): void {
  for (const name of readdirSync(folder)) if (PROBE_NAME.test(name)) removeQuietly(join(folder, name));
}

function probeHardLinks(folder: string): boolean {
  const probe = join(folder, `.qel-link-probe-${randomUUID()}`);
  const [file, link, renamed] = [`${probe}.a`, `${probe}.b`, `${probe}.c`] as const;
  try {
    createEmpty(file);
    linkSync(file, link);
    const before = lstatSync(link, { bigint: true });
    renamePathSync(link, renamed);
    const after = lstatSync(renamed, { bigint: true });
    return before.ino !== 0n && before.ino === after.ino && before.dev === after.dev;
  } catch {
    return false;
  } finally {
    for (const made of [file, link, renamed]) removeQuietly(made);
  }
}

function removeQuietly(path: string): void {
  try {
    removeFileSync(path);
  } catch {
    // An empty hidden file is no reason to refuse a publication.
  }
}

/** Reserves a name with an empty file, so that a rename onto it can't replace another file. Throws `EEXIST` if taken. */
export function claimDestination(path: string): ArtifactPathIdentity {
  const targetPath = resolve(path);
  const folder = ensureDirectory(dirname(targetPath));
  const { dev, ino } = createEmpty(targetPath);
  const item = { path: targetPath, dev: String(dev), ino: String(ino), directory: false };
  const claim = { targetPath, parents: [...folder.parents, item], children: [], exists: true };
  return withClaim(claim, () => assertArtifactPathIdentity(claim));
}

/** Renames without replacing, on a volume without hard links. `verifySource` runs before each retry. */
export function moveIntoClaim(from: string, to: string, verifySource: () => unknown): void {
  const claim = claimDestination(to);
  const verify = () => [verifySource(), assertArtifactPathIdentity(claim)];
  withClaim(claim, () => renamePathSync(from, claim.targetPath, verifyOnRetry(verify)));
}

function createEmpty(path: string): BigIntStats {
  const file = openSync(path, 'wx');
  try {
    return fstatSync(file, { bigint: true });
  } finally {
    closeSync(file);
  }
}

/** Runs the step, and removes the claim if the step fails. */
function withClaim<Result>(claim: ArtifactPathIdentity, step: () => Result): Result {
  try {
    return step();
  } catch (error) {
    try {
      removeOwnedDestination(claim, claim.targetPath);
    } catch {
      throw markFailure(error, { cleanupIncomplete: true });
    }
    throw error;
  }
}
