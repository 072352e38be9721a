/**
 * What an administrator has to know after a restore. Whoever asked for it may have left by then, so the notes stay in the
 * data folder until an administrator has confirmed them. Not in the database: they may tell with which passphrase it
 * opens.
 */
import { join } from 'node:path';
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
