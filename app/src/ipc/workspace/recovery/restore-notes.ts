/**
 * What an administrator has to know after a restore. Whoever asked for it may have left by then, so the notes stay in the
 * data folder until an administrator has confirmed them. Not in the database: they may tell with which passphrase it
 * opens.
 */
import { join } from 'node:path';
import type { QelDb } from '../../../db/qel-db.ts';
import { readList, readText } from '../../../shared/values/read.ts';
import { readJson, removeFileSync, writeJsonAtomicallyAsync } from '../../../utils/files/index.ts';
import { RESTORE_NOTES } from '../workspace-folders.ts';

/** Call it before the restore is committed. Earlier notes go: they were about the workspace that is replaced. */
export const keepRestoreNotes = (dataDir: string, notes: readonly string[]): Promise<void> =>
  writeJsonAtomicallyAsync(join(dataDir, RESTORE_NOTES), notes);

export const readRestoreNotes = (dataDir: string): readonly string[] =>
  readList(readJson(join(dataDir, RESTORE_NOTES)))
    .map(readText)
    .filter(Boolean);

export const confirmRestoreNotes = (dataDir: string): void => removeFileSync(join(dataDir, RESTORE_NOTES));

const LOST_KEY = 'replaces_missing_database';
const DATABASE_LOST = 'Database note: The case database was missing, so QEL has begun an empty one.';
/** A log of the new database that a crash has left would be written into the missing one, and empty it. */
const ADVICE =
  'If the missing one was only moved, close QEL on every computer, delete the files qel.sqlite, qel.sqlite-wal and qel.sqlite-shm as far as they are there, and put it back. Otherwise restore a backup in the Database settings. Either replaces what is entered until then.';
const ADVICE_TO_OTHERS =
  'Ask a QEL administrator before you enter anything: the missing one or a backup may replace it.';

/**
 * Call it when a new database has taken the place of one that is gone. The new one keeps the note, which then goes with it
 * as soon as the missing one is put back. `logFolder` is where the last changes of the missing one are kept, if it has left
 * any beside it.
 */
export const noteLostDatabase = ({ setMeta }: Pick<QelDb, 'setMeta'>, logFolder = ''): void =>
  setMeta(LOST_KEY, logFolder || 'yes');

export function readLostDatabaseNote(
  { getMeta }: Pick<QelDb, 'getMeta'>,
  isAdministrator: boolean,
): readonly string[] {
  const found = getMeta(LOST_KEY);
  if (!found) return [];
  if (!isAdministrator) return [`${DATABASE_LOST} ${ADVICE_TO_OTHERS}`];
  const ofLog =
    found !== 'yes' &&
    `The last changes of the missing one are in ${found}: put qel.sqlite-wal from there beside it before QEL is started again, and never later.`;
  return [[DATABASE_LOST, ADVICE, ofLog].filter(Boolean).join(' ')];
}

export function confirmLostDatabase({ getMeta, setMeta }: Pick<QelDb, 'getMeta' | 'setMeta'>): void {
  if (getMeta(LOST_KEY)) setMeta(LOST_KEY, '');
}
