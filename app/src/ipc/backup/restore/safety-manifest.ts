/*
 * Seals a safety snapshot: it lists and hashes the files, makes sure that the needed databases are
 * among them, and writes the list into the snapshot's folder.
 */
import { join } from 'node:path';
import { hashFilePath, writeJsonAtomicallyAsync } from '../../../utils/files/index.ts';
import { recoveryError } from '../../workspace/recovery/restore-recovery.ts';
import { AUTH_DB, CASE_DB } from '../../workspace/workspace-folders.ts';
import { createHashedFileInventory, type HashedInventoryEntry } from '../file-inventory.ts';
import type { RestoreFileJobs } from './restore-file-jobs.ts';

/** The hashed inventory of a safety snapshot, in its folder. */
export const MANIFEST_FILE = 'restore-safety-manifest.json';

/** Writes the manifest of a complete snapshot. Call it only in a worker. */
export async function sealSnapshot({
  safetyDir,
  restoreAuthDb,
}: RestoreFileJobs['sealSnapshot']['payload']): Promise<RestoreFileJobs['sealSnapshot']['result']> {
  const manifest = join(safetyDir, MANIFEST_FILE);
  // Taken before the manifest is written, so neither the list nor `sizeBytes` includes the new
  // manifest. The returned hash is that of the written file, and so covers every entry in it.
  const inventory = await createHashedFileInventory(safetyDir);
  assertHasDatabases(inventory, restoreAuthDb);
  await writeJsonAtomicallyAsync(manifest, inventory);
  const sizeBytes = inventory.reduce((sum, file) => sum + file.sizeBytes, 0);
  return { manifestSha256: hashFilePath(manifest), sizeBytes };
}

/**
 * Paths must match exactly, so a database in a subfolder doesn't count. The user database is
 * needed only with `restoreAuthDb`.
 */
export function assertHasDatabases(inventory: readonly HashedInventoryEntry[], restoreAuthDb: boolean): void {
  const needed = restoreAuthDb ? [CASE_DB, AUTH_DB] : [CASE_DB];
  const missing = needed.find((name) => !inventory.some(({ path }) => path === name));
  if (missing) throw recoveryError(new Error(`The safety snapshot lacks ${missing}.`));
}
