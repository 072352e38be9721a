import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { channelSet } from '../../../shared/channels/index.ts';
import { QelError } from '../../../shared/errors.ts';

/** Exists in the data folder from before a restore's first change until the restore is complete or undone. */
const MARKER_FILE = '.qel-restore-recovery.json';

const ADMITTED_CHANNELS = channelSet(
  'app:focusWindow',
  'app:relaunch',
  'app:reloadRenderer',
  'qel:bootstrap',
  'qel:paths',
  'auth:status',
  'auth:login',
  'auth:getSession',
  'auth:logout',
  'fileJob:cancel',
);

const recoveryError = (cause?: unknown): QelError =>
  new QelError(
    'QEL_RESTORE_RECOVERY_REQUIRED',
    'Database restore recovery is incomplete. Close other QEL windows and any programs using evidence files, then restart QEL to retry recovery. The original safety snapshot has been retained. If recovery still fails, contact your administrator. Do not delete the recovery files.',
    { cause },
  );

/** Looks at the disk each time: the restore may be another process's. */
function hasPendingRestore(dataDir: string): boolean {
  try {
    return lstatSync(join(dataDir, MARKER_FILE), { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    // If the marker can't be read, a restore may be pending: refuse.
    throw recoveryError(error);
  }
}

export function assertNoPendingRestore(dataDir: string): void {
  if (hasPendingRestore(dataDir)) throw recoveryError();
}

/** Blocks all but a few channels while a restore is unfinished. */
export function assertRestoreChannelAccess(dataDir: string, channel: string): void {
  if (!ADMITTED_CHANNELS.has(channel)) assertNoPendingRestore(dataDir);
}
