import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { removeEmptyFolderSync, removeFileSync, verifyOnRetry } from '../rename-remove.ts';

/** How many entries go between two turns of the host's loop. */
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

  /** Gives others a turn after every few entries. */
  async breathe(): Promise<void> {
    if (this.#entries % CHUNK === 0) await nextTurn();
  }
}

/**
 * Removes a folder with everything in it, or as much as the budget allows: then it answers false. The files named
 * last say whose folder it is, so that the next sweep knows what is left of it.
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

async function removeEntries(folder: string, kept: readonly string[], budget: Budget): Promise<boolean> {
  for (const name of readdirSync(folder)) {
    if (kept.includes(name)) continue;
    if (budget.isSpent) return false;
    await budget.breathe();
    const path = join(folder, name);
    const identity = captureArtifactPathIdentity(path);
    if (isExistingDirectoryIdentity(identity)) {
      if (!(await removeEntries(path, [], budget))) return false;
      removeEmptyFolderSync(path, { verify: () => assertArtifactPathIdentity(identity) });
      budget.spend();
    } else {
      const { size } = lstatSync(path);
      removeFileSync(
        path,
        verifyOnRetry(() => assertArtifactPathIdentity(identity)),
      );
      budget.spend(size);
    }
  }
  return true;
}
