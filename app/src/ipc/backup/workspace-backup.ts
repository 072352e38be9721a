/**
 * A backup of the whole workspace, while the workspace stays in use. What stands on disk after each step:
 *
 *   staged      copies of the databases, in the user's own staging folder
 *   packed      the archive, in a hidden folder beside the destination; every original has matched its recorded hash
 *   verified    the same, read back: each file has the size and hash that `backup_meta.json` declares
 *   published   the archive under its final name, with its audit row
 *
 * A failure removes both folders; after a crash, the sweep of the staging folders does. Files are packed from where they
 * lie, so each is read once, written once, and read back once.
 */
import { statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { BACKUP_CREATED } from '../../db/workstream/system-log.ts';
import { stoppedBackupOf } from '../../shared/backup/readiness.ts';
import { type BackupAnswer, backupChannels } from '../../shared/channels/backup.ts';
import { localDateOf } from '../../shared/values/local-date.ts';
import { readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { flagsOf, markFailure, toSafeFailure } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { type BuildResources, disposeOfBuild } from '../outputs/build-folder.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../outputs/export-destination-policy.ts';
import { type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { openZipStaging } from '../outputs/zips/zip-staging.ts';
import { buildBackupArchive } from './backup-archive.ts';
import { type CompletedBackup, recordCompletedBackup } from './record-backup.ts';

type Context = Pick<IpcHandlerContext, 'shell' | 'dataDir' | 'settings' | 'caseDb' | 'authDb'>;

export function registerDbMaintenanceHandlers(context: Context & Pick<IpcHandlerContext, 'attach'>): void {
  let isRunning = false;
  context.attach(backupChannels, {
    'db:backup': async (request, call) => {
      if (isRunning) return { ok: false, reason: 'busy' };
      isRunning = true;
      const operationId = readText(request.operationId).slice(0, 160);
      try {
        return await guardExport(context, call, (guard) => backUp(context, call, guard, operationId));
      } finally {
        isRunning = false;
      }
    },
  });
}

async function backUp(
  context: Context,
  call: Call,
  guard: ExportGuard,
  operationId: string,
): Promise<BackupAnswer> {
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Save Backup',
    defaultPath: `QEL_Backup_${localDateOf(new Date()).replaceAll('-', '')}.zip`,
    filters: [{ name: 'ZIP Archive', extensions: ['zip'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' };
  if (operationId) {
    call.request.window.send('file-job:progress', {
      jobId: '',
      type: 'database backup',
      operationId,
      kind: 'progress',
      progress: null,
      currentStep: 'Destination selected. Preparing backup',
    });
  }
  const save = () => saveBackup(context, call, guard, { destination, operationId });
  try {
    // A large backup takes longer than a session may be idle.
    return await (call.session ? context.authDb.keepSessionAwake(call.session, save) : save());
  } catch (error) {
    const stopped = stoppedBackupOf(error);
    if (!stopped) throw error;
    return { ok: false, reason: 'stopped', ...stopped };
  }
}

async function saveBackup(
  context: Context,
  { actor }: Call,
  guard: ExportGuard,
  { destination, operationId }: { readonly destination: ApprovedDestination; readonly operationId: string },
): Promise<BackupAnswer> {
  const { filePath } = destination;
  const startedAt = performance.now();
  const made: BuildResources = {};
  try {
    const databases = [guard.db.dbPath, context.authDb.getStoredAuthDbPath() ?? ''];
    const copyBytes = databases.reduce(
      (sum, path) => sum + (statSync(path, { throwIfNoEntry: false })?.size ?? 0),
      0,
    );
    const folders = await openZipStaging(guard, filePath, made, copyBytes);
    const archive = await buildBackupArchive(context, guard, folders, operationId);
    const { qualifications, recon, sizeBytes: backupSizeBytes, fileCount, restoreRefusal, times } = archive;
    await guard.revalidate();
    const elapsedMs = Math.round(performance.now() - startedAt);
    const measured = { elapsedMs, ...times, backupSizeBytes };
    const completed: CompletedBackup = {
      db: guard.db,
      destination,
      archive: archive.identity,
      assertCurrent: guard.assertCurrent,
      entry: {
        level: 'Audit',
        category: 'System',
        actor,
        message: BACKUP_CREATED,
        meta: {
          filePath,
          reconRecoveredRecordCount: recon.recoveredRecordCount,
          reconOpaqueRecordCount: recon.opaqueRecordCount,
          reconBackupCaptureHashRecordCount: recon.derivedHashRecordCount,
          ...measured,
          qualifications,
        },
      },
    };
    await whileOpen(filePath, () => recordCompletedBackup(completed));
    logFor('ipc').info('Database backup completed.', { ...measured, inventoryFileCount: fileCount });
    await disposeOfBuild(made);
    return {
      ok: true,
      filePath,
      backupTime: isoNow(),
      elapsedMs,
      backupSizeBytes,
      qualifications,
      restoreRefusal,
    };
  } catch (error) {
    const isClean = await disposeOfBuild(made, flagsOf(error).workerDrainIncomplete);
    throw toSafeFailure(markFailure(error, isClean ? {} : { cleanupIncomplete: true }));
  }
}

/**
 * Holds the file open, if there is one. On Linux, replacing a large one takes long, since its space is freed; so that is
 * left to the closing, which holds up nobody. Windows doesn't replace an open file.
 */
async function whileOpen(path: string, replace: () => void): Promise<void> {
  const older = process.platform === 'win32' ? null : await open(path).catch(() => null);
  try {
    replace();
  } finally {
    await older?.close();
  }
}
