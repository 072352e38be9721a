/** Replaces the workspace by a checked backup, or leaves it as it was. Runs under the maintenance lock. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import { readRecord } from '../../../shared/values/read.ts';
import {
  assertFileJobAuthority,
  copyDirAsync,
  ensureDir,
  type FileJobOptions,
  flushFolderAsync,
  renamePath,
  runWithFileJobMaintenanceRecovery,
} from '../../../utils/files/index.ts';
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
import { copyDirectoryStrict, copyFileStrict } from '../file-inventory.ts';
import { BACKUP_PARTS } from '../parts/backup-parts.ts';
import { runWithFileJobRestoreRecovery } from '../restore-authority.ts';
import type { CheckedBackup } from './open-backup.ts';
import { beginRestoreRecovery, rollbackPendingRestore } from './recovery.ts';
import { runRestoreDatabaseJob } from './restore-database-jobs.ts';
import {
  authDatabaseRemovals,
  databaseRemovals,
  keepSafetySnapshot,
  removeLive,
  removeSharedSnapshots,
  takeSafetySnapshot,
} from './safety-snapshot.ts';

export type ReplacementContext = Pick<IpcHandlerContext, 'dataDir' | 'caseDb' | 'authDb' | 'settings'>;

export interface Replacement {
  readonly requester: string;
  readonly backup: CheckedBackup;
  readonly restoreAuthDb: boolean;
  /** The user database is closed for good: this process must end, whatever comes next. */
  readonly onAuthDbClosed: () => void;
}

interface ReplacedWorkspace {
  /** The safety snapshot, which holds all that was replaced. */
  readonly snapshot: { readonly folder: string; readonly sizeBytes: number };
  readonly countWarnings: readonly string[];
  /** The numbers of the cases that would be purged now. */
  readonly dueCases: readonly string[];
  /** The case database was encrypted, and the backup isn't. */
  readonly lostEncryption: boolean;
}

export async function replaceWorkspace(
  context: ReplacementContext,
  { requester, backup, restoreAuthDb, onAuthDbClosed }: Replacement,
): Promise<ReplacedWorkspace> {
  const { dataDir, caseDb, authDb, settings } = context;
  const db = caseDb.ensureDb();
  const investigatorLinks = restoreAuthDb ? null : readRecord(db.getSetting('user_investigator_links'));
  // Once the marker exists, the settings can't be read.
  const roots: WorkspaceRoots = { dataDir, evidenceRoot: settings.getSafeDeleteEvidenceRoot() };
  const wasEncrypted = readCaseDbSecurityConfig(dataDir).enabled;
  try {
    const key = wasEncrypted ? getRuntimeCaseDbPassphrase() : null;
    const safetyDir = await takeSafetySnapshot({ ...roots, key, restoreAuthDb });
    caseDb.closeLiveCaseDb({ strict: true, resourceReplacement: true });
    return await runWithFileJobRestoreRecovery({ dataDir }, replaceOrRollBack(safetyDir));
  } finally {
    await removeSharedSnapshots(dataDir);
  }

  function replaceOrRollBack(safetyDir: string) {
    return async (declare: (record: RestoreRecord) => void): Promise<ReplacedWorkspace> => {
      let isAuthDbClosed = false;
      try {
        const { record, snapshotBytes } = await beginRestoreRecovery({
          ...roots,
          safetyDir,
          restoreAuthDb,
          declare,
        });
        assertFileJobAuthority();
        if (restoreAuthDb) {
          isAuthDbClosed = true;
          onAuthDbClosed();
          authDb.closeAuthDb({ keepSessions: true });
        }
        await removeLive([
          ...databaseRemovals(dataDir),
          ...(restoreAuthDb ? authDatabaseRemovals(dataDir) : []),
          ...listWorkspaceFolders(roots),
        ]);
        await installFolders(backup.folder, roots);
        const { dbPath, passphrase, sourceCounts: expectedCounts } = backup;
        const { countWarnings, dueCases } = await runRestoreDatabaseJob('adaptRestoredDatabase', {
          ...roots,
          dbPath,
          expectedCounts,
          sourcePassphrase: passphrase,
          requester,
          investigatorLinks,
        });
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
        await keepSafetySnapshot(safetyDir);
        await clearRestoreRecovery(dataDir, record);
        return {
          snapshot: { folder: safetyDir, sizeBytes: snapshotBytes },
          countWarnings,
          dueCases,
          lostEncryption: wasEncrypted && !backup.security.enabled,
        };
      } catch (error) {
        if (hasPendingRestore(dataDir)) {
          await runWithFileJobMaintenanceRecovery(async () => {
            if (isAuthDbClosed) authDb.closeAuthDb();
            lockCaseDatabaseSession();
            await rollbackPendingRestore(dataDir);
          });
        }
        throw error;
      }
    };
  }
}

async function installFolders(archive: string, roots: WorkspaceRoots): Promise<void> {
  for (const { folder, install } of BACKUP_PARTS) {
    const source = join(archive, folder);
    if (install && existsSync(source)) {
      await copyDirectoryStrict(source, install.to(roots), install.label, moveOrCopy);
    }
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
    if (codeOf(error) !== 'EXDEV') throw error;
    if (!(await copyDirAsync(source, destination, options))) return false;
  }
  await flushFolderAsync(dirname(destination));
  return true;
}

function adoptEncryption(dataDir: string, { passphrase, security }: CheckedBackup): void {
  if (passphrase === null) {
    lockCaseDatabaseSession();
    clearRememberedCaseDbUnlock(dataDir);
  } else {
    writeCaseDbSecurityConfig(dataDir, security);
    setRuntimeCaseDbPassphrase(passphrase);
  }
}
