import { dirname, resolve } from 'node:path';
import { deleteUnused, isDescendantPath, type UnusedCleanup } from '../../utils/files/index.ts';
import {
  isManagedPhysicalEvidencePath,
  validateCanonicalManagedPath,
  validateManagedEvidenceRoot,
} from '../../utils/storage/managed-storage.ts';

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
): UnusedCleanup =>
  deleteUnused({ files: [filePath, imagePath, attachmentPath], folders: mediaDirs }, dataDir, isInUse);
