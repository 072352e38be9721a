import type { IpcHandlerContext } from '../handler-context.ts';
import { registerDatabaseResetHandler } from './database-reset.ts';
import { registerEncryptionHandlers } from './encryption-handlers.ts';
import { registerBackupReadinessHandlers } from './readiness-handlers.ts';
import { registerDbRestoreHandler } from './restore/restore-handlers.ts';
import { registerDbMaintenanceHandlers } from './workspace-backup.ts';

/** Backup and restore of the workspace, its reset, and the encryption of its case database. */
export function registerBackupArea(context: IpcHandlerContext): void {
  registerEncryptionHandlers(context);
  registerDatabaseResetHandler(context);
  registerBackupReadinessHandlers(context);
  registerDbRestoreHandler(context);
  registerDbMaintenanceHandlers(context);
}
