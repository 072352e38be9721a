/**
 * A backup may read for hours, while others rename and remove files that it still has to pack. So it has a folder for
 * that time. Whoever takes a name from a file leaves there, under the hash of that name, the removed file itself or a
 * note of the new name.
 */
import { createHash } from 'node:crypto';
import { linkSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { probeProcess } from '../process-identity.ts';
import { logFor } from '../rolling-log.ts';
import { targetPathKey } from './paths.ts';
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

export const isBackupRunning = (dataDir: string): boolean => placesFor(dataDir, '').length > 0;

/**
 * Instead of removing a file, moves it to a running backup, which removes it at its end. Returns false if the file is
 * still there and can be removed.
 */
export function leaveToBackup(dataDir: string, path: string): boolean {
  const [place, ...others] = placesFor(dataDir, path);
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
    for (const place of placesFor(dataDir, path)) writeFileSync(place + NOTE, resolve(newPath));
  } catch (error) {
    logFor('files').warn('A running backup will miss a file that is renamed now.', { path, error });
  }
}

/** Finds a file that has lost its name since the backup with this folder began, or returns null. */
export function findVacated(folder: string, path: string): string | null {
  const place = placeOf(folder, path);
  if (isNameTaken(place)) return place;
  if (!isNameTaken(place + NOTE)) return null;
  const newPath = readFileSync(place + NOTE, 'utf8');
  return isNameTaken(newPath) ? newPath : findVacated(folder, newPath);
}
