/**
 * Every user can write to the database, and its log tells the path, size and hash of what others have saved. So a purge
 * deletes a package outside the workspace only if that was read and proven to be it. Reading takes long, so it is done
 * before the workspace is locked; under the lock, the files must still have the same stamps.
 */
import { createHash } from 'node:crypto';
import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { INVENTORY_CHUNK } from '../bounded-work.ts';
import { stampOf } from './capture/file-identity.ts';

/** The stamp of each proven package, by the key of its path. */
export type ProvenPackages = ReadonlyMap<string, string>;

/** Changes with every file of the package, a ZIP or a folder. */
export function stampPackage(path: string): string {
  const digest = createHash('sha256');
  for (const stamp of stampsIn(path)) digest.update(stamp);
  return digest.digest('hex');
}

/** The same for the host, which has to answer others meanwhile. */
export async function stampPackageInChunks(path: string): Promise<string> {
  const digest = createHash('sha256');
  let count = 0;
  for (const stamp of stampsIn(path)) {
    if (++count % INVENTORY_CHUNK === 0) await nextTurn();
    digest.update(stamp);
  }
  return digest.digest('hex');
}

function* stampsIn(root: string, name = ''): Generator<string> {
  const path = join(root, name);
  const stats = lstatSync(path, { bigint: true });
  if (!stats.isDirectory()) return yield JSON.stringify([name, stampOf(stats)]);
  for (const child of readdirSync(path).sort()) yield* stampsIn(root, join(name, child));
}
