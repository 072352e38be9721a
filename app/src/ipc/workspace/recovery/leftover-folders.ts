import { randomUUID } from 'node:crypto';
import { mkdirSync, promises } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { PHOTO_COPIES_PREFIX } from '../../../media/pdf-image-derivative-service.ts';
import { removeDirIfExists } from '../../../utils/files/index.ts';
import { findProcessStart, probeProcess } from '../../../utils/process-identity.ts';
import { getQelTempRoot } from '../../../utils/qel-temp-root.ts';

/** How the names of the folders begin that hold a statement's file, a log's events, or the names of a backup's files. */
export const STATEMENT_VIEW_PREFIX = 'statement-view-';
export const READ_LOG_PREFIX = 'qel-log-';
export const READINESS_PREFIX = 'qel-readiness-';
const READABLE = [STATEMENT_VIEW_PREFIX, READ_LOG_PREFIX, READINESS_PREFIX, PHOTO_COPIES_PREFIX];

/** Two clocks are compared, so times this close count as equal. */
const START_TOLERANCE_MS = 10_000;

/**
 * Creates a private, temporary working folder. Its name tells whose it is, so that a later start can remove it after a
 * crash.
 */
export function createWorkFolder(parent: string, prefix: string): string {
  const folder = join(parent, `${prefix}${process.pid}-${randomUUID()}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Removes the readable copies that a crash has left in this user's own folder. */
export async function removeLeftoverCopies(): Promise<void> {
  for (const prefix of READABLE) await removeLeftoverFolders(getQelTempRoot(), prefix);
}

/** Removes the working folders of processes that have ended. One that can't be removed is left to the next start. */
export async function removeLeftoverFolders(parent: string, prefix: string): Promise<void> {
  const entries = await promises.readdir(parent, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const owner = entry.name.startsWith(prefix) && /^(\d+)(-|$)/.exec(entry.name.slice(prefix.length));
    if (!owner || !entry.isDirectory()) continue;
    const folder = join(parent, entry.name);
    const isLeftover = owner[2]
      ? await hasEnded(Number(owner[1]), folder)
      : isOlderThanBoot(Number(owner[1]));
    if (isLeftover) await removeDirIfExists(folder);
  }
}

/** Earlier versions named a folder after the time of its creation, which doesn't tell the process. */
const isOlderThanBoot = (createdAt: number): boolean => createdAt < Date.now() - uptime() * 1000;

/** Whether the process is gone, or its id now belongs to one that started after it. */
async function hasEnded(pid: number, folder: string): Promise<boolean> {
  if (probeProcess(pid) === 'dead') return true;
  const startedAt = await findProcessStart(pid);
  // The process may have removed its folder meanwhile.
  const info = await promises.stat(folder).catch(() => null);
  if (startedAt === null || info === null) return false;
  // Others may have put files there since. Not every file system knows when a folder was created.
  const createdAt = Math.min(info.mtimeMs, info.birthtimeMs || info.mtimeMs);
  return Date.parse(startedAt) > createdAt + START_TOLERANCE_MS;
}
