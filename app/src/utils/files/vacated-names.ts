/**
 * A backup may read for hours, while others rename and remove files that it still has to pack. So it has a folder for
 * that time. Whoever takes a name from a file leaves there, under the hash of that name, the removed file itself or a
 * note of the new name. The old name is then free for another file, which may lose it in turn.
 */
import { createHash } from 'node:crypto';
import { appendFileSync, linkSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { probeProcess } from '../process-identity.ts';
import { logFor } from '../rolling-log.ts';
import { hashFilePath } from './hash-file-path.ts';
import { isInside, targetPathKey } from './paths.ts';
import { renamePathSync } from './rename-remove.ts';
import { isNameTaken } from './set-aside.ts';

/** Begins the name of a running backup's folder in the data folder. The id of its process follows. */
export const RUNNING_BACKUP_PREFIX = '.running-backup-';

const NOTE = '.moved';

const placeOf = (folder: string, path: string): string =>
  join(
    folder,
    createHash('sha256')
      .update(targetPathKey(resolve(path)))
      .digest('hex'),
  );

/** Where each running backup would look for the file. */
function placesFor(dataDir: string, path: string): string[] {
  return readdirSync(dataDir)
    .filter((name) => name.startsWith(RUNNING_BACKUP_PREFIX))
    .filter((name) => probeProcess(Number.parseInt(name.slice(RUNNING_BACKUP_PREFIX.length), 10)) !== 'dead')
    .map((name) => placeOf(join(dataDir, name), path));
}

/**
 * Whether there is a folder whose process id is in use. After a crash it may be another program's: ask `isBackupRunning`
 * before you refuse anything.
 */
export const mayBackupBeRunning = (dataDir: string): boolean => placesFor(dataDir, '').length > 0;

/**
 * Instead of removing a file, moves it to a running backup, which removes it at its end. Returns false if the file is
 * still there and can be removed.
 */
export function leaveToBackup(dataDir: string, path: string): boolean {
  // A file that was removed under the same name before is the one that the backup has listed.
  const [place, ...others] = placesFor(dataDir, path).filter((free) => !isNameTaken(free));
  if (!place) return false;
  try {
    for (const other of others) linkSync(path, other);
    renamePathSync(path, place);
    return true;
  } catch (error) {
    logFor('files').warn('A running backup will miss a file that is removed now.', { path, error });
    return false;
  }
}

/** Call it right before a renamed file loses its old name. Never throws. */
export function noteNewName(dataDir: string, path: string, newPath: string): void {
  try {
    for (const place of placesFor(dataDir, path)) appendFileSync(place + NOTE, `${resolve(newPath)}\n`);
  } catch (error) {
    logFor('files').warn('A running backup will miss a file that is renamed now.', { path, error });
  }
}

/** Lists the files that have lost this name since the backup with this folder began, wherever they are now. */
export function findVacated(folder: string, path: string): string[] {
  const found = new Set<string>();
  const names = new Set([path]);
  // The loop also visits the names that it adds, each once: a file may have been renamed back.
  for (const name of names) {
    const place = placeOf(folder, name);
    const newNames = readNewNames(folder, place + NOTE);
    for (const each of [place, ...newNames]) found.add(each);
    for (const newName of newNames) names.add(newName);
  }
  return [...found].filter(isNameTaken);
}

/** Finds the file with these bytes among those that have lost this name since the backup with this folder began. */
export function findLeft(folder: string | null, path: string, sha256: string | null): string | undefined {
  if (!folder || !sha256) return undefined;
  const hasBytes = (left: string): boolean => {
    try {
      return hashFilePath(left) === sha256;
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return false; // It has lost that name, too, just now.
      throw error;
    }
  };
  // The second look is for a file that was renamed once more between finding its name and reading it.
  return findVacated(folder, path).find(hasBytes) ?? findVacated(folder, path).find(hasBytes);
}

/** Any user can write such a note, and Windows signs in to the server that a path names. So no other path is looked at. */
function readNewNames(folder: string, note: string): string[] {
  if (!lstatSync(note, { throwIfNoEntry: false })?.isFile()) return [];
  const named = readFileSync(note, 'utf8').split('\n').filter(Boolean);
  return named.filter((path) => isInside(dirname(folder), path));
}
