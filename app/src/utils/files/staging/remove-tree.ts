import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { removeEmptyFolderSync, removeFileSync, verifyOnRetry } from '../rename-remove.ts';

/** A copy that was killed while it got its final name has two, and each of them is removed. */
const COPIES = { allowHardLinks: true } as const;

/** Entries removed per turn of the event loop. */
const CHUNK = 32;

/** How much one sweep may do. */
export class Budget {
  bytesRemoved = 0;
  readonly #deadline: number;
  #entries: number;

  constructor(entries: number, ms: number) {
    this.#entries = entries;
    this.#deadline = performance.now() + ms;
  }

  get isSpent(): boolean {
    return this.#entries <= 0 || performance.now() > this.#deadline;
  }

  spend(bytesRemoved = 0): void {
    this.#entries--;
    this.bytesRemoved += bytesRemoved;
  }

  /** Yields to the event loop after every `CHUNK` entries. */
  async yieldIfDue(): Promise<void> {
    if (this.#entries % CHUNK === 0) await nextTurn();
  }
}

/**
 * Removes a folder tree; returns false if the budget ran out first. The files in `last` identify the folder's owner
 * and are removed last, so that the next sweep can continue.
 */
export async function removeWithinBudget(
  folder: string,
  last: readonly string[],
  budget: Budget,
): Promise<boolean> {
  const identity = captureArtifactPathIdentity(folder);
  if (!(await removeEntries(folder, last, budget))) return false;
  const retry = verifyOnRetry(() => assertArtifactPathIdentity(identity));
  for (const name of last) removeFileSync(join(folder, name), retry);
  removeEmptyFolderSync(folder, retry);
  return true;
}

/** Empties a folder of all but `kept`; returns false if the budget ran out first. */
export async function removeEntries(
  folder: string,
  kept: readonly string[],
  budget: Budget,
): Promise<boolean> {
  for (const name of readdirSync(folder)) {
    if (kept.includes(name)) continue;
    if (budget.isSpent) return false;
    await budget.yieldIfDue();
    const path = join(folder, name);
    const identity = captureArtifactPathIdentity(path, COPIES);
    if (isExistingDirectoryIdentity(identity)) {
      if (!(await removeEntries(path, [], budget))) return false;
      removeEmptyFolderSync(path, { verify: () => assertArtifactPathIdentity(identity) });
      budget.spend();
    } else {
      const { size } = lstatSync(path);
      removeFileSync(
        path,
        verifyOnRetry(() => assertArtifactPathIdentity(identity, path, COPIES)),
      );
      budget.spend(size);
    }
  }
  return true;
}
