import { lstatSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { isoNow } from '../../shared/values/time.ts';
import { captureArtifactPathIdentity } from '../files/artifact-path-identity.ts';
import { removeDirIfExists } from '../files/folders.ts';
import { isInside } from '../files/paths.ts';
import { removeFileSync } from '../files/rename-remove.ts';
import { getSharedDataDir } from '../workspace/shared-data-path.ts';
import { isInManagedDataFolder } from './managed-layout.ts';
import { validateManagedEvidenceRoot } from './managed-path-checks.ts';

/** Marks a folder that the application has made, and may delete with everything in it. */
export const MANAGED_MARKER_FILE = '.qel-managed';

export const getManagedMarkerPath = (folder: string): string => join(resolve(folder), MANAGED_MARKER_FILE);

export function hasManagedMarker(folder: string): boolean {
  try {
    return lstatSync(getManagedMarkerPath(folder)).isFile();
  } catch {
    return false;
  }
}

const foldersIn = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? [join(folder, entry.name)] : [],
  );

/** The marked folders below this one, none of them within another. Leaves out, with all it holds, what `isSkipped` names. */
export const findManagedFolders = (folder: string, isSkipped: (path: string) => boolean): string[] =>
  foldersIn(folder).flatMap((path) => {
    if (isSkipped(path)) return [];
    return hasManagedMarker(path) ? [path] : findManagedFolders(path, isSkipped);
  });

/** Every folder that is or was an evidence root. A change of the root leaves the former one behind, with its files. */
export function findEvidenceRoots(dataDir: string): string[] {
  const roots = findManagedFolders(dataDir, (path) => isInManagedDataFolder(dataDir, path));
  return roots.flatMap((root) => [root, ...foldersIn(root).filter(hasManagedMarker)]); // One may lie in another.
}

/**
 * Whether the path is or was an evidence root, or lies in one. Looks only at the folders above it, since a root may hold
 * thousands of cases.
 */
export function isInEvidenceRoot(dataDir: string, path: string): boolean {
  const isMarked = (folder: string): boolean =>
    isInside(dataDir, folder) && (hasManagedMarker(folder) || isMarked(dirname(folder)));
  return (
    !isInManagedDataFolder(dataDir, path) && validateManagedEvidenceRoot(path, dataDir).ok && isMarked(path)
  );
}

/** Makes the folder if it is missing, and marks it. Refuses one that a link leads to. */
export function ensureManagedDirectory(folder: string): string {
  const path = resolve(folder);
  captureArtifactPathIdentity(path);
  mkdirSync(path, { recursive: true });
  const marker = getManagedMarkerPath(path);
  try {
    removeFileSync(marker); // Writing over a marker that is a link would change another file.
    writeFileSync(marker, `managed=${isoNow()}\n`, { flag: 'wx' });
  } catch {
    // The folder is usable without its marker; it just won't be deleted.
  }
  return path;
}

/** Call it before every recursive deletion, with the very path that is deleted. */
export function assertSafeManagedDelete(folder: string, dataRoot: string = getSharedDataDir()): string {
  const validation = validateManagedEvidenceRoot(folder, dataRoot);
  if (!validation.ok) throw new QelError('UNSAFE_DELETE', validation.reason);
  const { resolvedPath } = validation;
  if (!hasManagedMarker(resolvedPath)) {
    throw new QelError(
      'UNSAFE_DELETE',
      `Unsafe delete blocked: ${resolvedPath} is missing ${MANAGED_MARKER_FILE}`,
    );
  }
  return resolvedPath;
}

/** Deletes a folder tree and never rejects. With `requireManaged`, a folder that isn't ours is left in place. */
export async function rmDirSafe(
  folder: string,
  {
    requireManaged = false,
    dataRoot,
  }: { readonly requireManaged?: boolean; readonly dataRoot?: string } = {},
): Promise<void> {
  await removeDirIfExists(
    folder,
    requireManaged ? { verify: () => assertSafeManagedDelete(folder, dataRoot) } : {},
  );
}
