import { dirname, resolve } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import {
  flushNames,
  isDescendantPath,
  isNameTaken,
  leaveToBackup,
  removeFileSync,
  removeTreeSync,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  isManagedPhysicalEvidencePath,
  validateCanonicalManagedPath,
  validateManagedEvidenceRoot,
} from '../../utils/storage/managed-storage.ts';

const log = logFor('evidence');

/** The files of an item; '' for one that it doesn't have. */
export interface EvidenceFiles {
  readonly id: number;
  readonly filePath: string;
  readonly imagePath: string;
  readonly attachmentPath: string;
}

/** What may be deleted for one item. A path that may not be deleted is '' and listed in `skipped`. */
export interface EvidenceCleanupPlan extends EvidenceFiles {
  readonly managedRoots: readonly string[];
  readonly mediaDirs: readonly string[];
  readonly skipped: readonly string[];
}

export interface EvidenceCleanup {
  readonly removed: readonly string[];
  /** Still there, because the delete failed. */
  readonly retained: readonly string[];
}

/**
 * Accepts only paths below a valid evidence root with no link on the way, and media only in the item's own folder.
 * A path need not exist: an interrupted cleanup has deleted the photo, but still has to delete the photo's folder.
 */
export function buildEvidenceCleanupPlan(
  files: EvidenceFiles,
  roots: readonly string[],
  dataDir: string,
): EvidenceCleanupPlan {
  const managedRoots = [...new Set(roots.map((root) => resolve(root)))].filter(
    (root) => validateManagedEvidenceRoot(root, dataDir).ok,
  );
  const skipped: string[] = [];

  function accept(recorded: string, liesIn: (root: string, path: string) => boolean): string {
    if (!recorded) return '';
    const path = resolve(recorded);
    if (managedRoots.some((root) => liesIn(root, path) && validateCanonicalManagedPath(root, path).ok))
      return path;
    skipped.push(path);
    return '';
  }
  const inMediaFolder = (root: string, path: string) => isManagedPhysicalEvidencePath(root, files.id, path);

  const filePath = accept(files.filePath, isDescendantPath);
  const imagePath = accept(files.imagePath, inMediaFolder);
  const attachmentPath = accept(files.attachmentPath, inMediaFolder);
  const mediaDirs = [...new Set([imagePath, attachmentPath].filter(Boolean).map((path) => dirname(path)))];
  return { id: files.id, managedRoots, filePath, imagePath, attachmentPath, mediaDirs, skipped };
}

/** Deletes what the plan names, except what another record uses by now. */
export const cleanupEvidenceArtifacts = (
  { filePath, imagePath, attachmentPath, mediaDirs }: EvidenceCleanupPlan,
  dataDir: string,
  isInUse: (path: string) => boolean,
): EvidenceCleanup =>
  deleteUnused({ files: [filePath, imagePath, attachmentPath], folders: mediaDirs }, dataDir, isInUse);

/** Deletes the files of removed records, except what another record uses. A failed delete is reported, not thrown. */
export function deleteUnused(
  { files, folders = [] }: { readonly files: readonly string[]; readonly folders?: readonly string[] },
  dataDir: string,
  isInUse: (path: string) => boolean,
): EvidenceCleanup {
  const removed: string[] = [];
  const retained: string[] = [];

  function remove(path: string, removeSync: (path: string) => unknown): void {
    try {
      if (!path || !isNameTaken(path) || isInUse(path)) return;
      removeSync(path);
      flushNames([path]); // Before the journal goes, or a power cut could bring the file back without it.
      removed.push(path);
    } catch (error) {
      log.warn('A file of a removed record could not be deleted.', { path, error: messageOf(error) });
      retained.push(path);
    }
  }

  for (const file of files) {
    remove(file, (path) => leaveToBackup(dataDir, path) || removeFileSync(path));
  }
  for (const folder of folders) remove(folder, removeTreeSync);
  return { removed, retained };
}
