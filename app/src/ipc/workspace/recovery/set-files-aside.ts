/*
 * Moves the named files out of the data folder one by one, flushes the folders involved and leaves
 * a note with the reason. A failed move ends the call with an error; a failed note is only logged,
 * since the files have been moved by then.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { flushFolder, renamePathSync, writeFileAtomically } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';

interface FilesAside {
  readonly dataDir: string;
  /** In `_corrupt_db`. */
  readonly folder: string;
  readonly names: readonly string[];
  /** Is written beside the files. */
  readonly reason: string;
  /** Moves them, if left out. */
  readonly take?: (from: string, to: string) => void;
}

/** Moves files of the closed case database into a folder, with the reason beside them. */
export function setFilesAside({ dataDir, folder, names, reason, take = renamePathSync }: FilesAside): void {
  mkdirSync(folder, { recursive: true });
  for (const name of names) {
    try {
      take(join(dataDir, name), join(folder, name));
    } catch (cause) {
      // The first failure ends the loop: later names aren't tried and no note is written.
      throw new Error(
        `QEL could not quarantine ${name}. The original workspace remains blocked: ${messageOf(cause)}`,
        { cause },
      );
    }
  }
  // A move changes the folder it leaves and the one it enters, and a new folder is itself an entry
  // in its parent.
  for (const changed of [folder, dirname(folder), dataDir]) flushFolder(changed);
  try {
    const lines = [`Reason: ${reason}`, `Captured: ${isoNow()}`];
    writeFileAtomically(join(folder, 'corruption.txt'), lines.join('\n'));
  } catch (error) {
    logFor('ipc').warn('The reason for a quarantine could not be written beside the files.', error);
  }
}
