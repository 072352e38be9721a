import { QelError } from '../../shared/errors.ts';
import { mayBackupBeRunning, RUNNING_BACKUP_PREFIX } from '../../utils/files/index.ts';
import { removeLeftoverFolders } from './recovery/leftover-folders.ts';

/**
 * Removes the folder of a backup that was killed, also if its process id now belongs to another program. With such a
 * folder it may take 3 s on Windows, and blocks nobody.
 */
export async function isBackupRunning(dataDir: string): Promise<boolean> {
  if (!mayBackupBeRunning(dataDir)) return false;
  await removeLeftoverFolders(dataDir, RUNNING_BACKUP_PREFIX);
  return mayBackupBeRunning(dataDir);
}

/** For whatever would end a backup that may have run for hours. The refusal tells what has to wait: "Purge the case". */
export async function refuseDuringBackup(dataDir: string, request: string): Promise<void> {
  if (!(await isBackupRunning(dataDir))) return;
  throw new QelError('QEL_BACKUP_RUNNING', `A backup is running. ${request} when it has finished.`);
}
