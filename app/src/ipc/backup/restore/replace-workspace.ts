/** Replaces the workspace by a checked backup, or leaves it as it was. Runs under the maintenance lock. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { KnownNumbers } from '../../../db/backup/rebuild/keep-numbers.ts';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import {
  assertFileJobAuthority,
  copyDirAsync,
  copyFileAndHashWithWorker,
  ensureDir,
  type FileJobOptions,
  flushFolderAsync,
  freeBytes,
  isInside,
  protectOriginal,
  renamePath,
  runWithFileJobMaintenanceRecovery,
  targetPathKey,
} from '../../../utils/files/index.ts';
import { findEvidenceRoots, MANAGED_MARKER_FILE } from '../../../utils/storage/managed-directories.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { clearRememberedCaseDbUnlock } from '../../workspace/encryption/device-unlock.ts';
import {
  getRuntimeCaseDbPassphrase,
  lockCaseDatabaseSession,
  setRuntimeCaseDbPassphrase,
} from '../../workspace/encryption/runtime-passphrase.ts';
import {
  readCaseDbSecurityConfig,
  writeCaseDbSecurityConfig,
} from '../../workspace/encryption/security-config.ts';
import { closeAndLockCaseDb } from '../../workspace/live-case-db.ts';
import { keepRestoreNotes, readRestoreNotes } from '../../workspace/recovery/restore-notes.ts';
import {
  clearRestoreRecovery,
  hasPendingRestore,
  type RestoreRecord,
} from '../../workspace/recovery/restore-recovery.ts';
import {
  AUTH_DB,
  CASE_DB,
  listWorkspaceFolders,
  type WorkspaceRoots,
} from '../../workspace/workspace-folders.ts';
import { copyDirectoryStrict, copyFileStrict, listFileInventory } from '../file-inventory.ts';
import type { LaidOutFile } from '../parts/backup-part.ts';
import { BACKUP_PARTS } from '../parts/backup-parts.ts';
import { exportsPart } from '../parts/exports-part.ts';
import { runWithFileJobRestoreRecovery } from '../restore-authority.ts';
import type { CheckedBackup } from './open-backup.ts';
import { beginRestoreRecovery, rollbackPendingRestore } from './recovery.ts';
import { runRestoreDatabaseJob } from './restore-database-jobs.ts';
import { describeRestore, type FormerFolder, notesToKeep } from './restore-notes.ts';
import {
  authDatabaseRemovals,
  databaseRemovals,
  keepSafetySnapshot,
  removeLive,
  removeSharedSnapshots,
  takeSafetySnapshot,
} from './safety-snapshot.ts';

/**
 * The least spare room that assertRoomFor asks for on top of the files themselves.
 */
const RESERVE_BYTES = 512 * 1024 ** 2;

export type ReplacementContext = Pick<IpcHandlerContext, 'dataDir' | 'caseDb' | 'authDb' | 'settings'>;

export interface Replacement {
  readonly requester: string;
  readonly backup: CheckedBackup;
  /**
   * When false, the live user database stays where it is, and the restored case database is fitted
   * to its accounts through keptAccounts.
   */
  readonly restoreAuthDb: boolean;
  /** The user database is closed for good: this process must end, whatever comes next. */
  readonly onAuthDbClosed: () => void;
}

/** Returns what the administrator should know, in whole sentences. */
export async function replaceWorkspace(
  context: ReplacementContext,
  { requester, backup, restoreAuthDb, onAuthDbClosed }: Replacement,
): Promise<readonly string[]> {
  const { dataDir, caseDb, authDb, settings } = context;
  const db = caseDb.ensureDb();
  // Only active accounts give a name here. Null tells the database job that the accounts come from
  // the backup too, so it leaves the backup's links alone.
  const keptAccounts = restoreAuthDb
    ? null
    : {
        displayNames: Object.fromEntries(
          authDb
            .listUsers()
            .flatMap(({ id, displayName, isActive }) => (isActive ? [[id, displayName]] : [])),
        ),
        investigatorLinks: readRecord(db.getSetting('user_investigator_links')),
      };
  // Once the marker exists, the settings can't be read.
  const roots: WorkspaceRoots = { dataDir, evidenceRoot: settings.getSafeDeleteEvidenceRoot() };
  // Listed while the live workspace is still in place; the notes at the end tell about these
  // folders, which the restore doesn't replace.
  const formerFolders = await listFormerFolders(roots);
  const earlierNotes = readRestoreNotes(dataDir);
  const wasEncrypted = readCaseDbSecurityConfig(dataDir).enabled;
  // Captured now because both closing the database and adopting the backup's encryption change the
  // passphrase of the session. It is needed later to read the replaced database and to see whether
  // the passphrase has changed.
  const key = wasEncrypted ? getRuntimeCaseDbPassphrase() : null;
  let isAuthDbClosed = false;
  try {
    const laidOut = BACKUP_PARTS.flatMap((part) => part.layOut?.(backup, roots) ?? []);
    const replaced = { dbPath: caseDb.dbPath, key };
    // Has to run while the live database is still there, as its numbers are read from that file.
    const knownNumbers = await runRestoreDatabaseJob('keepNumbers', { dbPath: backup.dbPath, replaced });
    const close = { [CASE_DB]: closeDamagedCaseDb, [AUTH_DB]: closeAuthDb };
    // The snapshot receives a way to close each database. If it closes the user database,
    // isAuthDbClosed is set, and the later steps go by that flag.
    const safetyDir = await takeSafetySnapshot({ ...roots, key, close, restoreAuthDb });
    // A lack of space ends the restore here, before any live file has been removed.
    assertRoomFor(laidOut, dataDir);
    caseDb.closeLiveCaseDb({ strict: true, resourceReplacement: true });
    // This only builds the function. Nothing is replaced until runWithFileJobRestoreRecovery calls
    // it and hands it declare.
    const replace = replaceOrRollBack(safetyDir, laidOut, knownNumbers);
    return await runWithFileJobRestoreRecovery({ dataDir }, replace);
  } finally {
    // Runs after success, after a refusal and after a rollback alike.
    await removeSharedSnapshots(dataDir);
  }

  /** The checkpoint of a damaged database may fail. Its write-ahead log then stays. */
  function closeDamagedCaseDb(): void {
    closeAndLockCaseDb(() => caseDb.closeLiveCaseDb({ resourceReplacement: true }), 'the restore');
    // The close above also locks the session, so the captured key is put back for the steps that
    // follow.
    setRuntimeCaseDbPassphrase(key);
  }

  function closeAuthDb(): void {
    // The flag and the caller's notice come before the close itself, so a close that throws still
    // counts as closed and the process still ends.
    isAuthDbClosed = true;
    onAuthDbClosed();
    authDb.closeAuthDb({ keepSessions: true });
  }

  // The order of the steps matters. The recovery record is made before anything is removed; the
  // folders are installed before the database is adapted, because that job proves the media
  // against the installed files; and the database is copied into place last, because the job
  // changes it at its path in the backup. An error at any step ends in the catch block, which
  // rolls back if a restore is pending.
  function replaceOrRollBack(safetyDir: string, laidOut: readonly LaidOutFile[], knownNumbers: KnownNumbers) {
    return async (declare: (record: RestoreRecord) => void): Promise<readonly string[]> => {
      try {
        const { record, snapshotBytes } = await beginRestoreRecovery({
          ...roots,
          safetyDir,
          restoreAuthDb,
          declare,
        });
        // Checked once more at the last moment before live files are removed.
        assertFileJobAuthority();
        if (restoreAuthDb) closeAuthDb();
        // The user database is on the list only when the backup's one takes its place, and it has
        // been closed just above.
        await removeLive([
          ...databaseRemovals(dataDir),
          ...(restoreAuthDb ? authDatabaseRemovals(dataDir) : []),
          ...listWorkspaceFolders(roots),
        ]);
        await installFolders(backup.folder, roots);
        await installLaidOut(laidOut);
        const { dbPath, passphrase, sourceCounts: expectedCounts, folder, formatVersion } = backup;
        const { countWarnings, dueCases } = await runRestoreDatabaseJob('adaptRestoredDatabase', {
          ...roots,
          dbPath,
          archive: { folder, formatVersion },
          expectedCounts,
          sourcePassphrase: passphrase,
          createdAt: readTime(backup.meta.createdAt),
          requester,
          keptAccounts,
        });
        // Copied only after the job has closed the file and taken it out of journaling, so this
        // one file holds the whole database.
        await copyFileStrict(dbPath, join(dataDir, CASE_DB), 'Restored database');
        adoptEncryption(dataDir, backup);
        if (restoreAuthDb) {
          await copyFileStrict(
            join(backup.folder, AUTH_DB),
            join(dataDir, AUTH_DB),
            'Restored auth database',
          );
        }
        // The restored user database may not know the administrator who asked.
        if (!isAuthDbClosed) assertFileJobAuthority();
        // Encryption counts as lost only if the old workspace had it and the backup doesn't. A
        // differing passphrase is reported only for a backup that has one.
        const told = describeRestore({
          countWarnings,
          knownNumbers,
          earlierNotes,
          lostEncryption: wasEncrypted && !backup.security.enabled,
          hasOtherPassphrase: passphrase !== null && passphrase !== key,
          dueCases,
          formerFolders,
          hasAuthDb: backup.hasAuthDb,
          restoreAuthDb,
          snapshot: { folder: safetyDir, sizeBytes: snapshotBytes },
        });
        // The notes and the snapshot are kept while the restore is still pending, so a failure in
        // either is still rolled back. Clearing the record comes last, since it ends that
        // possibility.
        await keepRestoreNotes(dataDir, notesToKeep(told));
        await keepSafetySnapshot(safetyDir);
        await clearRestoreRecovery(dataDir, record);
        return told;
      } catch (error) {
        // An error from before the recovery record was made leaves nothing to undo and is just
        // passed on.
        if (hasPendingRestore(dataDir)) {
          await runWithFileJobMaintenanceRecovery(async () => {
            if (isAuthDbClosed) authDb.closeAuthDb();
            // The session may already hold the backup's passphrase, which doesn't fit the database
            // that the rollback brings back.
            lockCaseDatabaseSession();
            await rollbackPendingRestore(dataDir);
          });
        }
        // The caller gets the error that stopped the restore. If the rollback throws, that error
        // takes its place.
        throw error;
      }
    };
  }
}

/** An archive may say anything. */
function readTime(given: unknown): string {
  const time = Date.parse(readText(given));
  // An unreadable text parses to NaN, which is falsy and gives ''. A readable time is turned into
  // UTC.
  return time ? new Date(time).toISOString() : '';
}

async function listFormerFolders(roots: WorkspaceRoots): Promise<readonly FormerFolder[]> {
  const replaced = listWorkspaceFolders(roots).map(({ path }) => path);
  // Paths are compared by their keys rather than their spelling. A root that overlaps a replaced
  // folder is left out, since the replacement already covers it.
  const former = findEvidenceRoots(roots.dataDir).filter(
    (root) => !replaced.some((path) => targetPathKey(path) === targetPathKey(root) || isInside(path, root)),
  );
  const counted = former.map(async (path) => {
    // The marker isn't counted, so a folder that holds nothing else has a count of 0 and is
    // dropped below.
    const files = await listFileInventory(path, { exclude: [MANAGED_MARKER_FILE] });
    return { path, fileCount: files.length };
  });
  return (await Promise.all(counted)).filter(({ fileCount }) => fileCount > 0);
}

async function installFolders(archive: string, roots: WorkspaceRoots): Promise<void> {
  for (const { folder, install } of BACKUP_PARTS) {
    const source = join(archive, folder);
    // Not each part has a folder to install, and an archive may lack the folder of one that does.
    if (!install || !existsSync(source)) continue;
    const target = install.to(roots);
    const files = await copyDirectoryStrict(source, target, install.label, moveOrCopy);
    if (folder === exportsPart.folder) continue; // Users may write to their exports.
    // The listed paths are relative to the target, so they are joined to it again.
    await checkEachInChunks(files, ({ path }) => protectOriginal(join(target, path)));
  }
}

/** The extracted files are still there while the live ones are written, so what is removed first doesn't count. */
function assertRoomFor(files: readonly LaidOutFile[], dataDir: string): void {
  if (!files.length) return;
  const bytes = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  // The spare room is a twentieth of the files, but at least the reserve. For 1 GiB of files that
  // makes 1.5 GiB, and for 20 GiB it makes 21 GiB; the twentieth takes over above 10 GiB.
  const requiredBytes = bytes + Math.max(RESERVE_BYTES, Math.ceil(bytes / 20));
  const availableBytes = Number(freeBytes(dataDir));
  if (availableBytes >= requiredBytes) return;
  throw new QelError(
    'QEL_RESTORE_RECON_SPACE',
    'There is not enough free space on the QEL data drive to restore the Timeline Reconstruction files.',
    { requiredBytes, availableBytes },
  );
}

/** Copies into folders that are made here, so that the files get the workspace's permissions. */
async function installLaidOut(files: readonly LaidOutFile[]): Promise<void> {
  for (const { source, destination, sizeBytes, sha256, mismatch } of files) {
    const copy = await copyFileAndHashWithWorker(source, destination, { broadcast: false });
    // The copy must match the size and hash that were laid out for it. The entry brings its own
    // message, and the throw leads to the rollback. Protection comes only after this check.
    if (copy.hash !== sha256 || copy.sizeBytes !== sizeBytes) throw new Error(mismatch);
    protectOriginal(destination);
  }
}

/**
 * On Windows a moved file keeps the permissions of the private folder that it came from, and no other user could read
 * it.
 */
async function moveOrCopy(source: string, destination: string, options: FileJobOptions): Promise<boolean> {
  if (process.platform === 'win32') return copyDirAsync(source, destination, options);
  ensureDir(dirname(destination));
  try {
    await renamePath(source, destination);
  } catch (error) {
    // EXDEV means that the two paths are on different file systems, where a rename can't work, so
    // the folder is copied. Other errors are real failures.
    if (codeOf(error) !== 'EXDEV') throw error;
    if (!(await copyDirAsync(source, destination, options))) return false;
  }
  // Flushes the parent folder, because the new name is an entry in that folder and not in what was
  // moved.
  await flushFolderAsync(dirname(destination));
  return true;
}

/**
 * A backup without a passphrase must leave no old key behind, neither in the session nor
 * remembered on the device. Otherwise the backup's security settings are written first, and the
 * session then takes its passphrase.
 */
function adoptEncryption(dataDir: string, { passphrase, security }: CheckedBackup): void {
  if (passphrase === null) {
    lockCaseDatabaseSession();
    clearRememberedCaseDbUnlock(dataDir);
  } else {
    writeCaseDbSecurityConfig(dataDir, security);
    setRuntimeCaseDbPassphrase(passphrase);
  }
}
