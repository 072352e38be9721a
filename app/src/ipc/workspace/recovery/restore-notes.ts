/**
 * What an administrator has to know after a restore, or after the loss of the database. Whoever was there may have left by
 * then, so the notes stay in the data folder until an administrator has confirmed them. Not in the database: they may tell with which passphrase it
 * opens.
 */
import { join } from 'node:path';
import { readList, readText } from '../../../shared/values/read.ts';
import {
  readJson,
  removeFileSync,
  writeJsonAtomically,
  writeJsonAtomicallyAsync,
} from '../../../utils/files/index.ts';
import { RESTORE_NOTES } from '../workspace-folders.ts';

/** Call it before the restore is committed. Earlier notes go: they were about the workspace that is replaced. */
export const keepRestoreNotes = (dataDir: string, notes: readonly string[]): Promise<void> =>
  writeJsonAtomicallyAsync(join(dataDir, RESTORE_NOTES), notes);

const DATABASE_LOST =
  'Database note: The case database was missing, so QEL has begun an empty one. If the missing one was only moved, close QEL on every computer and put it back. Otherwise restore a backup in the Database settings. Either replaces what is entered until then.';

/** Call it when a new database has taken the place of one that is gone. */
export const noteLostDatabase = (dataDir: string): void =>
  writeJsonAtomically(join(dataDir, RESTORE_NOTES), [DATABASE_LOST]);

export const readRestoreNotes = (dataDir: string): readonly string[] =>
  readList(readJson(join(dataDir, RESTORE_NOTES)))
    .map(readText)
    .filter(Boolean);

export const confirmRestoreNotes = (dataDir: string): void => removeFileSync(join(dataDir, RESTORE_NOTES));
