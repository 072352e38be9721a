/**
 * Makes a restore survive a crash.
 *
 * 1. The safety snapshot is complete and hashed into its manifest. Nothing live has changed: the next start only
 *    removes the snapshot.
 * 2. The marker is written. From here on, the next start puts the snapshot back and proves it.
 * 3. The marker is removed: by the restore, whose workspace then stands, or by a proven rollback.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import { readList, readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import {
  hashFileWithWorker,
  isNameTaken,
  RUNNING_BACKUP_PREFIX,
  writeJsonAtomicallyAsync,
} from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { removeLeftoverFolders } from '../../workspace/recovery/leftover-folders.ts';
import {
  assertNoPendingRestore,
  clearRestoreRecovery,
  hasPendingRestore,
  MARKER_FILE,
  managedPath,
  type PendingRestore,
  type RestoreRecord,
  readPendingRestore,
  recoveryError,
  resolveRestoreRecord,
} from '../../workspace/recovery/restore-recovery.ts';
import {
  AUTH_DB,
  CASE_DB,
  listWorkspaceFolders,
  RESTORE_NOTES,
  SECURITY_CONFIG,
} from '../../workspace/workspace-folders.ts';
import { withWorkspaceMaintenance } from '../../workspace/workspace-maintenance-coordinator.ts';
import {
  type HashedInventoryEntry,
  listFileInventory,
  verifyHashedFileInventory,
} from '../file-inventory.ts';
import { runRestoreFileJob } from './restore-file-jobs.ts';
import { assertHasDatabases, MANIFEST_FILE } from './safety-manifest.ts';
import {
  authDatabaseRemovals,
  databaseRemovals,
  JOURNAL_ENDINGS,
  removeSharedSnapshots,
  restoreSafetySnapshot,
} from './safety-snapshot.ts';

/** Of the private folder of one restore. It holds a readable copy of the database and all evidence. */
export const WORK_FOLDER_PREFIX = 'qel-restore-';

/** Each of the many hash jobs reports its own percents: the windows would take seconds to handle all of them. */
const UNREPORTED = { broadcast: false } as const;

interface Beginning {
  readonly dataDir: string;
  readonly evidenceRoot: string;
  readonly safetyDir: string;
  readonly restoreAuthDb: boolean;
  /** Lets the restore pass its own marker. Called once, right before the marker is written. */
  readonly declare: (record: RestoreRecord) => void;
}

/** Seals the safety snapshot and writes the marker. The caller may then change the workspace. */
export async function beginRestoreRecovery({
  dataDir,
  evidenceRoot,
  safetyDir,
  restoreAuthDb,
  declare,
}: Beginning): Promise<{ readonly record: PendingRestore; readonly snapshotBytes: number }> {
  assertNoPendingRestore(dataDir);
  const pathOf = (path: string) => relative(dataDir, path).replaceAll(sep, '/');
  const unsealed = {
    version: 1,
    id: randomUUID(),
    createdAt: isoNow(),
    safetyPath: pathOf(safetyDir),
    evidencePath: pathOf(evidenceRoot),
    restoreAuthDb,
  } as const;
  resolveRestoreRecord(dataDir, unsealed);

  const { manifestSha256, sizeBytes } = await runRestoreFileJob('sealSnapshot', { safetyDir, restoreAuthDb });
  const record: RestoreRecord = { ...unsealed, manifestSha256 };
  declare(record);
  await writeJsonAtomicallyAsync(join(dataDir, MARKER_FILE), record);
  return { record: resolveRestoreRecord(dataDir, record), snapshotBytes: sizeBytes };
}

/** Puts the workspace back as the marker's snapshot holds it. Returns false without a marker. */
export async function rollbackPendingRestore(dataDir: string): Promise<boolean> {
  const record = readPendingRestore(dataDir);
  if (!record) return false;
  const { safetyDir, configuredEvidenceRoot: evidenceRoot, restoreAuthDb } = record;
  try {
    const inventory = await verifyRestoreSafety(dataDir, record);
    await restoreSafetySnapshot(safetyDir, { dataDir, evidenceRoot, restoreAuthDb });
    await verifyRestoredSafety(dataDir, record, inventory);
    await clearRestoreRecovery(dataDir, record);
  } catch (error) {
    throw codeOf(error) === codeOf(recoveryError()) ? error : recoveryError(error);
  }
  return true;
}

/** Proves the snapshot before anything live is removed for it. */
async function verifyRestoreSafety(
  dataDir: string,
  record: PendingRestore,
): Promise<readonly HashedInventoryEntry[]> {
  const { safetyPath, safetyDir, evidencePath, manifestSha256, restoreAuthDb } = record;
  const manifest = managedPath(dataDir, `${safetyPath}/${MANIFEST_FILE}`);
  if ((await hashFileWithWorker(manifest)) !== manifestSha256) {
    throw new Error('The safety manifest changed.');
  }
  const inventory = readList(JSON.parse(readFileSync(manifest, 'utf8'))) as readonly HashedInventoryEntry[];
  assertHasDatabases(inventory, restoreAuthDb);
  const folders = listWorkspaceFolders({ dataDir, evidenceRoot: join(dataDir, evidencePath) });
  const databases = restoreAuthDb ? [CASE_DB, AUTH_DB] : [CASE_DB];
  const journals = databases.flatMap((name) => JOURNAL_ENDINGS.map((ending) => name + ending));
  const files = [...databases, ...journals, SECURITY_CONFIG, RESTORE_NOTES];
  const names = new Set([...files, ...folders.map(({ safetyName }) => `${safetyName}/`)]);
  const foreign = inventory.find((entry) => {
    const path = String(readRecord(entry).path);
    return !names.has(path.slice(0, path.indexOf('/') + 1) || path);
  });
  if (foreign) throw new Error(`The safety snapshot holds a foreign file: ${foreign.path}`);
  // Lists the snapshot too, which refuses links.
  await verifyHashedFileInventory(safetyDir, inventory, { ...UNREPORTED, allowedExtra: [MANIFEST_FILE] });
  return inventory;
}

/** Proves that the workspace is again what the snapshot holds, and nothing else. */
async function verifyRestoredSafety(
  dataDir: string,
  { configuredEvidenceRoot: evidenceRoot, restoreAuthDb }: PendingRestore,
  inventory: readonly HashedInventoryEntry[],
): Promise<void> {
  const rootFiles = inventory.filter(({ path }) => !path.includes('/'));
  for (const { path, sizeBytes, sha256 } of rootFiles) {
    const live = join(dataDir, path);
    if (statSync(live).size !== sizeBytes || (await hashFileWithWorker(live)) !== sha256) {
      throw new Error(`The restored workspace differs from its safety snapshot: ${path}`);
    }
  }
  const removed = [...databaseRemovals(dataDir), ...(restoreAuthDb ? authDatabaseRemovals(dataDir) : [])];
  const left = removed.find(
    ({ path }) => isNameTaken(path) && !rootFiles.some((file) => path === join(dataDir, file.path)),
  );
  if (left) throw new Error(`${left.label} does not belong to the safety snapshot.`);

  for (const { path, safetyName, label } of listWorkspaceFolders({ dataDir, evidenceRoot })) {
    const prefix = `${safetyName}/`;
    const files = inventory
      .filter((entry) => entry.path.startsWith(prefix))
      .map((entry) => ({ ...entry, path: entry.path.slice(prefix.length) }));
    if (files.length) await verifyHashedFileInventory(path, files, UNREPORTED);
    else if ((await listFileInventory(path)).length) {
      throw new Error(`${label} holds files that the safety snapshot lacks.`);
    }
  }
}

/** At the start, before anything opens a database. */
export async function recoverInterruptedRestore(dataDir: string): Promise<void> {
  if (hasPendingRestore(dataDir)) {
    await withWorkspaceMaintenance(dataDir, 'database restore recovery', () =>
      rollbackPendingRestore(dataDir),
    );
    logFor('ipc').warn('Recovered the original workspace from an interrupted database restore.');
  }
  await removeSharedSnapshots(dataDir);
  await removeLeftoverFolders(dataDir, RUNNING_BACKUP_PREFIX);
  for (const prefix of [WORK_FOLDER_PREFIX, 'qel-backup-']) {
    await removeLeftoverFolders(tmpdir(), prefix); // Backups of earlier versions worked there too.
  }
}
