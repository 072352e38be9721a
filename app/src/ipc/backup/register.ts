import type { IpcHandlerContext } from '../handler-context.ts';

/** Backup and restore of the workspace, its reset, and the encryption of its case database. */
export function registerBackupArea(_context: IpcHandlerContext): void {
  // One line for each of the area's register functions.
}
