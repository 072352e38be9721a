/**
 * The complete copy of the workspace that a restore makes before it changes anything. Evidence and other files that
 * nobody writes to are hard links, which take no room and so can also be put back on a full disk. A damaged database is
 * kept as it is, with its journals, since the restore may be what repairs it. While the workspace
 * shares files with a snapshot, a mark stands beside it: other code refuses a file that has a second name, so the
 * snapshot must then go before the workspace is used.
 */
import { existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { runDatabaseJob } from '../../../db/backup/database-jobs.ts';
import { messageOf } from '../../../shared/errors.ts';
import { isDiskFull } from '../../../utils/disk-full.ts';
import {
  copyDirAsync,
  flushFolderAsync,
  isInside,
  removeFileSync,
  runFileJob,
  writeJsonAtomicallyAsync,
} from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { hasPendingRestore, SAFETY_GROUP } from '../../workspace/recovery/restore-recovery.ts';
import {
  AUTH_DB,
  CASE_DB,
  listWorkspaceFolders,
  REPLACEMENT,
  RESTORE_NOTES,
  SECURITY_CONFIG,
  type WorkspaceFolder,
  type WorkspaceRoots,
} from '../../workspace/workspace-folders.ts';
import { copyDirectoryStrict, copyFileStrict } from '../file-inventory.ts';
import { runRestoreFileJob, type StrictRemoval } from './restore-file-jobs.ts';

const log = logFor('ipc');

const SHARED = '.shared';
/** A snapshot is the only copy of what came in after the backup, so nobody may lose it by a second restore. */
export const SNAPSHOT_DAYS = 30;

interface Snapshot extends WorkspaceRoots {
  /** Whether the user database belongs to it. */
  readonly restoreAuthDb: boolean;
}

/** What SQLite may keep beside a database: changes that are not in its file yet, or are to be taken back from it. */
export const JOURNAL_ENDINGS = ['-wal', '-journal'];

/** Names sort by time. */
const nameOfSnapshot = (time: Date): string => time.toISOString().replace(/[:.]/g, '-');

interface LiveDatabases {
  /** The passphrase of the case database. */
  readonly key: string | null;
  /** Each closes one of the databases, also a damaged one. */
  readonly close: Readonly<Record<typeof CASE_DB | typeof AUTH_DB, () => void>>;
}

/** Returns the snapshot's folder. The databases may be in use. Those that are damaged are closed. */
export async function takeSafetySnapshot({
  key,
  close,
  restoreAuthDb,
  ...roots
}: Snapshot & LiveDatabases): Promise<string> {
  const { dataDir } = roots;
  const safetyDir = join(dataDir, SAFETY_GROUP, nameOfSnapshot(new Date()));
  await markAsShared(safetyDir);
  async function copyDatabase(name: keyof typeof close, passphrase: string | null): Promise<void> {
    const [dbPath, destination] = [join(dataDir, name), join(safetyDir, name)];
    try {
      await runDatabaseJob('copyDatabase', { dbPath, key: passphrase, destination });
    } catch (error) {
      if (isDiskFull(error)) throw error;
      log.warn('A database can only be kept as it is in the safety snapshot.', { name, error });
      close[name]();
      await copyDatabaseFiles(dbPath, destination, `${name} safety snapshot`);
    }
  }
  await copyDatabase(CASE_DB, key);
  await copyRecords(dataDir, safetyDir, 'safety snapshot');
  for (const folder of listWorkspaceFolders(roots)) {
    if (!existsSync(folder.path)) continue;
    await copyDirectoryStrict(
      folder.path,
      join(safetyDir, folder.safetyName),
      folder.safetyLabel,
      copierOf(folder),
    );
  }
  if (restoreAuthDb) {
    if (!existsSync(join(dataDir, AUTH_DB))) {
      throw new Error('The live auth database is missing; restore was stopped before changing data.');
    }
    await copyDatabase(AUTH_DB, null);
  }
  await flushFolderAsync(dirname(safetyDir));
  return safetyDir;
}

/** Puts the snapshot back over the workspace, the databases first. The databases must be closed. */
export async function restoreSafetySnapshot(
  safetyDir: string,
  { restoreAuthDb, ...roots }: Snapshot,
): Promise<void> {
  const { dataDir } = roots;
  await markAsShared(safetyDir);
  await removeLive(databaseRemovals(dataDir));
  await copyDatabaseFiles(join(safetyDir, CASE_DB), join(dataDir, CASE_DB), 'Database safety snapshot');
  await copyRecords(safetyDir, dataDir);
  if (restoreAuthDb) {
    await removeLive(authDatabaseRemovals(dataDir));
    await copyDatabaseFiles(
      join(safetyDir, AUTH_DB),
      join(dataDir, AUTH_DB),
      'Auth database safety snapshot',
    );
  }
  const folders = listWorkspaceFolders(roots);
  await removeLive(folders);
  for (const folder of folders) {
    const source = join(safetyDir, folder.safetyName);
    // An evidence root within the default one comes back with it.
    const isCovered = folders.some(({ path }) => isInside(path, folder.path));
    if (isCovered || !existsSync(source)) continue;
    await copyDirectoryStrict(source, folder.path, folder.safetyLabel, copierOf(folder));
  }
}

/** The small files beside the case database that tell about it. */
const RECORDS = {
  [SECURITY_CONFIG]: 'Database security metadata',
  [RESTORE_NOTES]: 'Notes about a restore',
} as const;

async function copyRecords(from: string, to: string, what = ''): Promise<void> {
  for (const [name, label] of Object.entries(RECORDS)) {
    if (existsSync(join(from, name)))
      await copyFileStrict(join(from, name), join(to, name), `${label} ${what}`.trim());
  }
}

/** Copies a database that nobody has open. */
async function copyDatabaseFiles(source: string, destination: string, label: string): Promise<void> {
  for (const ending of ['', ...JOURNAL_ENDINGS]) {
    if (ending && !existsSync(source + ending)) continue;
    await copyFileStrict(source + ending, destination + ending, label);
  }
}

/** Other programs may write to an export in place, which would also change a hard link of it. */
const copierOf = ({ safetyName }: WorkspaceFolder) =>
  safetyName === 'exports' ? copyDirAsync : linkDirectory;

async function linkDirectory(srcDir: string, destDir: string): Promise<boolean> {
  await runFileJob('copyDirectory', { srcDir, destDir, mayLink: true }, { broadcast: false });
  return true;
}

export const removeLive = (removals: readonly StrictRemoval[]): Promise<undefined> =>
  runRestoreFileJob('removeStrictly', {
    removals: removals.map(({ path, label }) => ({ path, label })),
  });

export const databaseRemovals = (dataDir: string): readonly StrictRemoval[] => [
  { path: join(dataDir, REPLACEMENT), label: 'Name of a replaced database' },
  { path: join(dataDir, `${CASE_DB}-wal`), label: 'Live database WAL' },
  { path: join(dataDir, `${CASE_DB}-shm`), label: 'Live database SHM' },
  // Left by a crash, it would be rolled back into the restored database.
  { path: join(dataDir, `${CASE_DB}-journal`), label: 'Live database journal' },
  { path: join(dataDir, CASE_DB), label: 'Live database' },
  ...Object.entries(RECORDS).map(([name, label]) => ({ path: join(dataDir, name), label })),
];

export const authDatabaseRemovals = (dataDir: string): readonly StrictRemoval[] => [
  { path: join(dataDir, AUTH_DB), label: 'Authentication database' },
  { path: join(dataDir, `${AUTH_DB}-wal`), label: 'Authentication database WAL' },
  { path: join(dataDir, `${AUTH_DB}-shm`), label: 'Authentication database SHM' },
  { path: join(dataDir, `${AUTH_DB}-journal`), label: 'Authentication database journal' },
];

const markAsShared = (safetyDir: string) => writeJsonAtomicallyAsync(safetyDir + SHARED, {});

/** Call it when no file of the snapshot is part of the workspace any more. */
export async function keepSafetySnapshot(safetyDir: string): Promise<void> {
  removeFileSync(safetyDir + SHARED);
  await flushFolderAsync(join(safetyDir, '..'));
}

/** Removes the snapshots whose files are the workspace's own, unless a restore still needs them. Never throws. */
export async function removeSharedSnapshots(dataDir: string): Promise<void> {
  const group = join(dataDir, SAFETY_GROUP);
  try {
    if (hasPendingRestore(dataDir)) return;
    const marks = existsSync(group) ? readdirSync(group).filter((name) => name.endsWith(SHARED)) : [];
    // Each mark goes last, so that the next start finishes what a crash interrupts.
    const names = marks.flatMap((mark) => [basename(mark, SHARED), mark]);
    if (names.length) await removeLive(names.map((name) => ({ path: join(group, name), label: name })));
  } catch (error) {
    log.warn('A safety snapshot could not be removed.', { error: messageOf(error) });
  }
}

export function removeOldSnapshots(dataDir: string): Promise<undefined> {
  const group = join(dataDir, SAFETY_GROUP);
  const oldest = nameOfSnapshot(new Date(Date.now() - SNAPSHOT_DAYS * 86_400_000));
  const old = readdirSync(group).filter((name) => /^\d{4}-/.test(name) && name < oldest);
  return removeLive(old.map((name) => ({ path: join(group, name), label: name })));
}
