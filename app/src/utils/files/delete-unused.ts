import { messageOf } from '../../shared/errors.ts';
import { logFor } from '../rolling-log.ts';
import { removeFileSync, removeTreeSync } from './rename-remove.ts';
import { flushNames, isNameTaken } from './set-aside.ts';
import { leaveToBackup } from './vacated-names.ts';

export interface UnusedCleanup {
  readonly removed: readonly string[];
  /** Still there, because the delete failed. */
  readonly retained: readonly string[];
}

/** Deletes the files of removed records, except what another record uses. A failed delete is reported, not thrown. */
export function deleteUnused(
  { files, folders = [] }: { readonly files: readonly string[]; readonly folders?: readonly string[] },
  dataDir: string,
  isInUse: (path: string) => boolean,
): UnusedCleanup {
  const removed: string[] = [];
  const retained: string[] = [];

  function remove(path: string, removeSync: (path: string) => unknown): void {
    try {
      if (!path || !isNameTaken(path) || isInUse(path)) return;
      removeSync(path);
      flushNames([path]); // Before the journal goes, or a power cut could bring the file back without it.
      removed.push(path);
    } catch (error) {
      logFor('files').warn('A file of a removed record could not be deleted.', {
        path,
        error: messageOf(error),
      });
      retained.push(path);
    }
  }

  for (const file of files) {
    remove(file, (path) => leaveToBackup(dataDir, path) || removeFileSync(path));
  }
  for (const folder of folders) remove(folder, removeTreeSync);
  return { removed, retained };
}
