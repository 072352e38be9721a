/*
 * Builds a backup archive from private copies of the databases and the files that a packing list
 * names. `build` copies the databases into the staging folder, has the files listed and zipped,
 * and then reads the archive back while it is flushed to disk and the copied case database is
 * rebuilt on trial. The jobs pass their results on through files in the staging folder: the
 * packing list, the inventory and the record of what stopped the packing. The finished archive
 * stays in the build folder, and the caller gets its identity and figures.
 */
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { runDatabaseJob } from '../../db/backup/database-jobs.ts';
import { APP_VERSION } from '../../shared/app-meta.ts';
import { backupStopped, type StoppedBackup } from '../../shared/backup/readiness.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { isoNow } from '../../shared/values/time.ts';
import { isDiskFull } from '../../utils/disk-full.ts';
import {
  type FileIdentityRecord,
  inspectFileIdentity,
  RUNNING_BACKUP_PREFIX,
  removeTree,
  runFileJob,
} from '../../utils/files/index.ts';
import { allEnded } from '../../utils/flow.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import type { BuildResources } from '../outputs/build-folder.ts';
import type { ExportGuard } from '../outputs/export-guard.ts';
import {
  getCaseDbEncryptionStatus,
  getCaseDbSecurityFilePath,
  getRuntimeCaseDbPassphrase,
} from '../workspace/encryption/case-db-security.ts';
import { createWorkFolder } from '../workspace/recovery/leftover-folders.ts';
import { AUTH_DB, CASE_DB, SECURITY_CONFIG } from '../workspace/workspace-folders.ts';
import { FORMAT_VERSION } from './backup-format.ts';
import { type BackupFacts, runBackupJob, type StagedBackup } from './backup-jobs.ts';
import { copyFileStrict } from './file-inventory.ts';
import { runRestoreDatabaseJob } from './restore/restore-database-jobs.ts';

/**
 * What the caller learns of a finished archive. A `restoreRefusal` is only reported; it doesn't
 * make the backup fail.
 */
export interface BackupArchive extends BackupFacts {
  /** Under its hidden name. */
  readonly identity: FileIdentityRecord;
  readonly sizeBytes: number;
  readonly fileCount: number;
  /** Why a restore would refuse the case database, or null. */
  readonly restoreRefusal: string | null;
  /**
   * `archiveMs` ends where the verification starts. The other time also covers the flush and the
   * trial rebuild, which run beside the readers.
   */
  readonly times: { readonly inventoryVerificationMs: number; readonly archiveMs: number };
}

/** How many workers read the archive back. They stay close together, as a hard disk needs it. */
const READERS = 3;

type Context = Pick<IpcHandlerContext, 'authDb'>;

export async function buildBackupArchive(
  context: Context,
  guard: ExportGuard,
  folders: Required<BuildResources>,
  operationId: string,
): Promise<BackupArchive> {
  const vacated = createWorkFolder(guard.dataDir, RUNNING_BACKUP_PREFIX);
  try {
    // The `await` matters: without it, `finally` would remove the folder while the jobs still work
    // with it.
    return await build(context, guard, { ...folders, vacated }, operationId);
  } finally {
    // A failed removal is only logged, so that it replaces neither the finished archive nor the
    // error that ended the build.
    await removeTree(vacated).catch((error) =>
      logFor('ipc').warn('The folder of a backup could not be removed yet.', error),
    );
  }
}

async function build(
  { authDb }: Context,
  guard: ExportGuard,
  { capture, buildFolder, vacated }: Required<BuildResources> & { readonly vacated: string },
  operationId: string,
): Promise<BackupArchive> {
  const staging = capture.operation.directory;
  const job = { operationId, signal: guard.signal };
  const listPath = join(staging, 'packing-list.json');
  // Copies the databases anew on each call, so that a second list is made from the records as they
  // are then.
  async function listFiles() {
    const { staged, ...top } = await stageDatabases(guard, authDb.getStoredAuthDbPath(), staging);
    await guard.revalidate();
    const list = await runBackupJob('listBackupFiles', { ...staged, ...top, listPath, vacated });
    return { staged, ...list };
  }
  // There are two rounds at most. If the second list is incomplete as well, it goes to the packing
  // as it is.
  const first = await listFiles();
  // A file may have been renamed or removed between the copy of the database and the list: then look again.
  const { staged, facts } = first.isComplete ? first : await listFiles();

  const archivePath = join(buildFolder, 'backup.zip');
  const inventoryPath = join(staging, 'inventory.json');
  const stoppingPath = join(staging, 'stopping.json');
  const packingAt = performance.now();
  const packing = { listPath, archivePath, inventoryPath, stoppingPath };
  // If the packing was cancelled after it had noted bad originals, the user gets those instead of
  // a bare cancellation. With nothing noted, the first error is thrown on.
  const packed = await runFileJob('zipFiles', packing, job).catch((error) => {
    if (codeOf(error) === 'FILE_JOB_CANCELED') refuseStopped(stoppingPath, { isCancelled: true });
    throw error;
  });
  // The packing can also end without an error and still have noted originals that are missing or
  // changed, so the record is read here, too, before the archive counts as packed.
  refuseStopped(stoppingPath, { isCancelled: false });
  const verifyingAt = performance.now();
  const identity = inspectFileIdentity(archivePath);

  // Lets one failed check end the readers, while the guard's own signal still does so as well. The
  // flush and the trial rebuild take no signal and run to their end.
  const stop = new AbortController();
  const signal = AbortSignal.any([guard.signal, stop.signal]);
  const readBack = (share: number) =>
    runFileJob(
      'verifyZippedFiles',
      { archivePath, inventoryPath, share, shares: READERS },
      // The page shows the progress of one reader; the others are about as far.
      { ...job, signal, broadcast: share === 0 },
    );
  // With three readers the shares are 0, 1 and 2. `share` and `shares` must fit together, or a
  // part of the archive would go unread.
  const checks: readonly Promise<unknown>[] = [
    ...Array.from({ length: READERS }, (_none, share) => readBack(share)),
    flushFile(archivePath),
  ];
  const trial = tryRebuild(staged);
  // The trial isn't among the checks, because it returns its failure as text and so has no reason
  // to stop the readers.
  for (const check of checks) check.catch((error) => stop.abort(error));
  await allEnded([...checks, trial]);

  return {
    ...facts,
    identity,
    sizeBytes: packed.sizeBytes,
    fileCount: packed.fileCount,
    restoreRefusal: await trial,
    times: {
      inventoryVerificationMs: Math.round(performance.now() - verifyingAt),
      archiveMs: Math.round(verifyingAt - packingAt),
    },
  };
}

/** Throws if the packing has found originals that are missing or changed. */
function refuseStopped(stoppingPath: string, { isCancelled }: Pick<StoppedBackup, 'isCancelled'>): void {
  // The record holds one JSON object per line. No file means that nothing was noted, and the empty
  // piece after a final line break is filtered out: two lines with a break after each give two
  // entries.
  const lines = existsSync(stoppingPath)
    ? readFileSync(stoppingPath, 'utf8').split('\n').filter(Boolean)
    : [];
  if (lines.length) throw backupStopped({ files: lines.map((line) => JSON.parse(line)), isCancelled });
}

/** Copies what belongs at the archive's top into the private folder. */
async function stageDatabases(
  { db, dataDir, evidenceRoot }: ExportGuard,
  authDbPath: string | null,
  staging: string,
) {
  const dbEncryption = getCaseDbEncryptionStatus(dataDir);
  const key = dbEncryption.enabled ? getRuntimeCaseDbPassphrase() : null;
  const securityConfig = getCaseDbSecurityFilePath(dataDir);
  const hasSecurityConfig = existsSync(securityConfig);
  // Checked before anything is copied. The archive has to hold this file beside the encrypted
  // database.
  if (dbEncryption.enabled && !hasSecurityConfig) {
    throw new Error('Encrypted database security metadata is missing; backup was not created.');
  }
  // The path is null until the user database has been opened for the first time; then its usual
  // place in the data folder is tried.
  const authSource = authDbPath ?? join(dataDir, AUTH_DB);
  const includesAuthDb = existsSync(authSource);
  const dbPath = join(staging, CASE_DB);
  const securityCopy = join(staging, SECURITY_CONFIG);
  // A `false` in this list stands for a copy that isn't needed.
  await allEnded([
    runDatabaseJob('copyDatabase', { dbPath: db.dbPath, key, destination: dbPath }),
    includesAuthDb &&
      runDatabaseJob('copyDatabase', {
        dbPath: authSource,
        key: null,
        destination: join(staging, AUTH_DB),
      }),
    // When the files are listed a second time, the copy is there.
    hasSecurityConfig &&
      !existsSync(securityCopy) &&
      copyFileStrict(securityConfig, securityCopy, 'Database security metadata'),
  ]);
  const staged: StagedBackup = { dataDir, evidenceRoot, dbPath, key, staging };
  // Names relative to the staging folder. The backup job joins them to it again, so each must have
  // been copied there above.
  const topFiles = [
    CASE_DB,
    ...(includesAuthDb ? [AUTH_DB] : []),
    ...(hasSecurityConfig ? [SECURITY_CONFIG] : []),
  ];
  const members = {
    formatVersion: FORMAT_VERSION,
    complete: true,
    qualifications: null, // In this place; the list of the originals gives the value.
    snapshotMethod: 'vacuum_into',
    createdAt: isoNow(),
    appVersion: APP_VERSION,
    dbFile: CASE_DB,
    dbEncryption,
    includesAuthDb,
  };
  return { staged, topFiles, members };
}

/** A workspace may open and yet hold old rows that no restore accepts. Better to know that now than after a loss. */
async function tryRebuild({ dbPath, key, staging }: StagedBackup): Promise<string | null> {
  const tempDir = join(staging, 'trial');
  try {
    await mkdir(tempDir);
    // The copy was written as a database of its own, so there is no write-ahead log to hand over.
    // The same key opens it and encrypts the rebuilt one.
    await runRestoreDatabaseJob('rebuildBackupDatabase', {
      extractedDb: dbPath,
      extractedWal: null,
      extractedShm: null,
      tempDir,
      sourcePassphrase: key,
      rebuiltKey: key,
    });
    return null;
  } catch (error) {
    logFor('ipc').warn('The case database of a backup could not be rebuilt.', error);
    // A full disk says nothing about the database, so it counts as no refusal. Any other error
    // becomes the `restoreRefusal` of the archive.
    return isDiskFull(error) ? null : messageOf(error);
  } finally {
    // Early, to free its space. What stays is removed with the staging folder, and doesn't make the backup fail.
    await removeTree(tempDir).catch((error) =>
      logFor('ipc').warn('The trial rebuild of a backup could not be removed yet.', error),
    );
  }
}

async function flushFile(path: string): Promise<void> {
  // Opened for writing although nothing is written, because Windows flushes only through a
  // writable handle.
  const file = await open(path, 'r+');
  await file.datasync().finally(() => file.close());
}
