/**
 * The marker of an unfinished restore. It exists in the data folder from before a restore's first change until the
 * restore is complete or undone, and names the safety snapshot that undoes it. While it exists, no case database opens
 * and only a few channels answer. `backup/restore/recovery.ts` writes it and rolls back.
 */
import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ChannelName, channelSet } from '../../../shared/channels/index.ts';
import { QelError } from '../../../shared/errors.ts';
import { isSha256 } from '../../../shared/values/hash.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { flushFolderAsync, removeFileSync } from '../../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-path-checks.ts';
import { MANAGED_DATA_FOLDERS } from '../workspace-folders.ts';
import { assertWorkspaceDatabaseAccess } from '../workspace-maintenance-coordinator.ts';

/** What the marker holds. Paths are relative to the data folder, with "/". */
export interface RestoreRecord {
  readonly version: 1;
  readonly id: string;
  readonly createdAt: string;
  readonly safetyPath: string;
  readonly evidencePath: string;
  readonly restoreAuthDb: boolean;
  readonly manifestSha256: string;
}

export interface PendingRestore extends RestoreRecord {
  readonly safetyDir: string;
  readonly configuredEvidenceRoot: string;
}

export const MARKER_FILE = '.qel-restore-recovery.json';
/** The group of safety snapshots in the data folder. */
export const SAFETY_GROUP = 'db_snapshot/db_restore';

const MAX_MARKER_BYTES = 4096;
const RESERVED_FOLDERS: readonly string[] = ['db_snapshot', ...MANAGED_DATA_FOLDERS];

const ADMITTED_CHANNELS = channelSet(
  'app:focusWindow',
  'app:relaunch',
  'app:reloadRenderer',
  'qel:bootstrap',
  'qel:paths',
  'auth:status',
  'auth:login',
  'auth:getSession',
  'auth:leave', // Refused, a workstation that locks would sign its user out, and so end their restore.
  'auth:logout',
  'fileJob:cancel',
);

const INCOMPLETE =
  'Database restore recovery is incomplete. Close other QEL windows and any programs using evidence files, then restart QEL to retry recovery. The original safety snapshot has been retained. If recovery still fails, contact your administrator. Do not delete the recovery files.';

export const recoveryError = (cause?: unknown, message = INCOMPLETE): QelError =>
  new QelError('QEL_RESTORE_RECOVERY_REQUIRED', message, { cause });

/** The absolute path of a marker's or manifest's path. Refuses one that leaves the data folder or follows a link. */
export function managedPath(dataDir: string, path: string): string {
  const isPlain = !/[\\:]|[^ -\uffff]/.test(path) && !/(^|\/)\.{0,2}(\/|$)/.test(path);
  if (!isPlain) throw recoveryError(new Error(`Unsafe recovery path: ${path}`));
  const validation = validateCanonicalManagedPath(dataDir, join(dataDir, path));
  if (!validation.ok) throw recoveryError(new Error(validation.reason));
  return validation.resolvedPath;
}

/** Looks at the disk each time: the restore may be another process's. */
export function hasPendingRestore(dataDir: string): boolean {
  try {
    return lstatSync(join(dataDir, MARKER_FILE), { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    // If the marker can't be read, a restore may be pending: refuse.
    throw recoveryError(error);
  }
}

export function assertNoPendingRestore(dataDir: string): void {
  if (!hasPendingRestore(dataDir)) return;
  try {
    assertWorkspaceDatabaseAccess(dataDir);
  } catch (cause) {
    // Its maintenance lock tells that the restore, or its recovery, is still at work. To restart would end it.
    throw recoveryError(cause, 'A backup is being restored. Wait until it is complete.');
  }
  throw recoveryError();
}

/** Returns null without a marker. Any process of the workspace can write one, so nothing in it is trusted. */
export function readPendingRestore(dataDir: string): PendingRestore | null {
  if (!hasPendingRestore(dataDir)) return null;
  try {
    const marker = managedPath(dataDir, MARKER_FILE);
    if (lstatSync(marker).size > MAX_MARKER_BYTES) throw new Error('The recovery marker is too large.');
    const stored = readRecord(JSON.parse(readFileSync(marker, 'utf8')));
    if (!isSha256(stored.manifestSha256)) throw new Error('The recovery marker names no safety manifest.');
    return resolveRestoreRecord(dataDir, stored as unknown as RestoreRecord);
  } catch (error) {
    throw recoveryError(error);
  }
}

/** Adds the absolute paths. Refuses a record that names anything but a safety snapshot and an evidence root. */
export function resolveRestoreRecord<Given extends Omit<RestoreRecord, 'manifestSha256'>>(
  dataDir: string,
  record: Given,
): Given & Pick<PendingRestore, 'safetyDir' | 'configuredEvidenceRoot'> {
  const { version, id, restoreAuthDb } = record;
  const [safetyPath, evidencePath] = [readText(record.safetyPath), readText(record.evidencePath)];
  const [first = ''] = evidencePath.toLowerCase().split('/');
  const isAcceptable =
    version === 1 &&
    /^[0-9a-f-]{36}$/.test(readText(id)) &&
    typeof restoreAuthDb === 'boolean' &&
    safetyPath.startsWith(`${SAFETY_GROUP}/`) &&
    safetyPath.split('/').length === 3 &&
    !first.startsWith('.') &&
    !RESERVED_FOLDERS.includes(first);
  if (!isAcceptable) throw recoveryError(new Error('The recovery record is invalid.'));
  return {
    ...record,
    safetyDir: managedPath(dataDir, safetyPath),
    configuredEvidenceRoot: managedPath(dataDir, evidencePath),
  };
}

/** Ends the recovery. Refuses a marker that another restore has written. */
export async function clearRestoreRecovery(
  dataDir: string,
  { id }: Pick<RestoreRecord, 'id'>,
): Promise<void> {
  if (readPendingRestore(dataDir)?.id !== id) throw recoveryError(new Error('The recovery marker changed.'));
  removeFileSync(join(dataDir, MARKER_FILE));
  await flushFolderAsync(dataDir);
}

/** Blocks all but a few channels while a restore is unfinished. The restore that wrote the marker may go on. */
export function assertRestoreChannelAccess(
  dataDir: string,
  channel: string,
  ownsPendingRestore: (dataDir: string, record: RestoreRecord | null) => boolean,
): void {
  if (ADMITTED_CHANNELS.has(channel)) return;
  const isOwn =
    channel === ('db:restore' satisfies ChannelName) &&
    ownsPendingRestore(dataDir, readPendingRestore(dataDir));
  if (!isOwn) assertNoPendingRestore(dataDir);
}
