/**
 * Every rename and removal goes through this module. On Windows a virus scanner or indexer holds a fresh file for a
 * moment, so a refused call is retried for about two seconds. The `Sync` forms block the thread while they wait: use
 * them where no other work may run between a check and the change.
 */
import { promises, renameSync, rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf } from '../../shared/errors.ts';
import { allEnded } from '../flow.ts';

export interface RetryOptions {
  /** The caller's identity check. Runs before every attempt, since the file may be swapped during a wait. */
  readonly verify?: (isRetry: boolean) => unknown;
  readonly platform?: NodeJS.Platform;
}

const RETRY_DELAYS_MS = [10, 20, 40, 80, 150, 300, 400, 500, 500];
const IN_USE = ['EPERM', 'EBUSY', 'EACCES'];
/** A deleted file that is still open keeps its folder from being empty. */
const TREE_IN_USE = [...IN_USE, 'ENOTEMPTY'];
const WHOLE_TREE = { recursive: true, force: true };
const REMOVED_AT_ONCE = 64;

/** Replaces a file at the new name, as the system's rename does. */
export const renamePathSync = (from: string, to: string, options?: RetryOptions): void =>
  retrySync(() => renameSync(from, to), IN_USE, options);

export const renamePath = (from: string, to: string, options?: RetryOptions): Promise<void> =>
  retry(() => promises.rename(from, to), IN_USE, options);

/** A missing file counts as removed. */
export const removeFileSync = (path: string, options?: RetryOptions): void =>
  retrySync(() => rmSync(path, { force: true }), IN_USE, options);

export const removeFile = (path: string, options?: RetryOptions): Promise<void> =>
  retry(() => promises.rm(path, { force: true }), IN_USE, options);

export const removeEmptyFolderSync = (path: string, options?: RetryOptions): void =>
  retrySync(() => rmdirSync(path), IN_USE, options);

/** Removes a file or a whole folder. On a retry, `verify` may find the folder partly removed. */
export const removeTreeSync = (path: string, options?: RetryOptions): void =>
  retrySync(() => rmSync(path, WHOLE_TREE), TREE_IN_USE, options);

export const removeTree = (path: string, options?: RetryOptions): Promise<void> =>
  retry(() => removeInSteps(path), TREE_IN_USE, options);

/** `rm` alone removes all files of a folder at once, which holds up the host for a second if there are 20,000. */
async function removeInSteps(path: string): Promise<void> {
  const stats = await promises.lstat(path).catch(() => null);
  // A link is removed, never followed. What can't be read here, the last call below reports.
  const entries = stats?.isDirectory()
    ? await promises.readdir(path, { withFileTypes: true }).catch(() => [])
    : [];
  const files = entries.filter((entry) => !entry.isDirectory());
  for (let first = 0; first < files.length; first += REMOVED_AT_ONCE) {
    const some = files.slice(first, first + REMOVED_AT_ONCE);
    await allEnded(some.map(({ name }) => promises.rm(join(path, name), { force: true })));
  }
  for (const entry of entries) if (entry.isDirectory()) await removeInSteps(join(path, entry.name));
  await promises.rm(path, WHOLE_TREE);
}

/** For a caller that has just made its identity check itself: repeats it only before retries. */
export const verifyOnRetry = (check: () => unknown): RetryOptions => ({
  verify: (isRetry) => isRetry && check(),
});

function retrySync(change: () => void, codes: readonly string[], options: RetryOptions = {}): void {
  for (let attempt = 0; ; attempt++) {
    options.verify?.(attempt > 0);
    try {
      change();
      return;
    } catch (error) {
      const delay = delayOrThrow(error, attempt, codes, options);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delay);
    }
  }
}

async function retry(
  change: () => Promise<void>,
  codes: readonly string[],
  options: RetryOptions = {},
): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    options.verify?.(attempt > 0);
    try {
      return await change();
    } catch (error) {
      await sleep(delayOrThrow(error, attempt, codes, options));
    }
  }
}

function delayOrThrow(
  error: unknown,
  attempt: number,
  codes: readonly string[],
  { platform = process.platform }: RetryOptions,
): number {
  const delay = RETRY_DELAYS_MS[attempt];
  if (platform !== 'win32' || delay === undefined || !codes.includes(codeOf(error))) throw error;
  return delay;
}
