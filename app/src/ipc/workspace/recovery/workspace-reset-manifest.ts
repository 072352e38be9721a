import { basename, join } from 'node:path';
import { targetPathKey } from '../../../utils/files/index.ts';
import { findManagedFolders } from '../../../utils/storage/managed-directories.ts';
import {
  CASE_DB_DEVICE_UNLOCK_FILE,
  CASE_DB_DEVICE_UNLOCK_SECRET_FILE,
  formerDeviceUnlockFolders,
  getCaseDbDeviceUnlockStatus,
  getCaseDbSecurityFilePath,
  getCaseDbSecurityIntentPath,
} from '../encryption/case-db-security.ts';
import {
  CASE_DB,
  listWorkspaceFolders,
  REPLACEMENT,
  RESTORE_NOTES,
  type WorkspaceRoots,
} from '../workspace-folders.ts';

/** A file or folder that a reset removes if it exists. */
export interface WorkspaceResetEntry {
  readonly kind: 'file' | 'dir';
  /** Names it in logs and errors. */
  readonly label: string;
  readonly targetPath: string;
}

export interface WorkspaceResetManifest {
  readonly dataDir: string;
  readonly entries: readonly WorkspaceResetEntry[];
}

/** All that belongs to the cases of a workspace. The accounts stay, and the safety snapshots of restores. */
export function buildWorkspaceResetManifest(roots: WorkspaceRoots): WorkspaceResetManifest {
  const { dataDir } = roots;
  const dbPath = join(dataDir, CASE_DB);
  const file = (label: string, targetPath: string) => ({ kind: 'file', label, targetPath }) as const;
  const dir = (label: string, targetPath: string) => ({ kind: 'dir', label, targetPath }) as const;
  const deviceUnlock = (where: string, folder: string | null | undefined) =>
    folder
      ? [
          file(`${where}database device unlock config`, join(folder, CASE_DB_DEVICE_UNLOCK_FILE)),
          file(`${where}database device unlock secret`, join(folder, CASE_DB_DEVICE_UNLOCK_SECRET_FILE)),
        ]
      : [];
  const [legacy, roaming] = formerDeviceUnlockFolders(dataDir);

  const listed: readonly WorkspaceResetEntry[] = [
    file('case database', dbPath),
    file('name of a replaced case database', join(dataDir, REPLACEMENT)),
    file('case database WAL', `${dbPath}-wal`),
    file('case database SHM', `${dbPath}-shm`),
    // Left by an interrupted change of the encryption. Without it the old database could not be put back whole.
    file('case database rollback journal', `${dbPath}-journal`),
    file('case database security metadata', getCaseDbSecurityFilePath(dataDir)),
    file('notes about a restore', join(dataDir, RESTORE_NOTES)),
    file('case database security recovery intent', getCaseDbSecurityIntentPath(dataDir)),
    ...deviceUnlock('', getCaseDbDeviceUnlockStatus().storageDir),
    ...deviceUnlock('legacy ', legacy),
    ...deviceUnlock('obsolete roaming ', roaming),
    // Without its journal, nothing would ever delete the copy that an interrupted change of the encryption made.
    dir('safety snapshots of database encryption', join(dataDir, 'db_snapshot', 'db_security')),
    ...listWorkspaceFolders(roots).map(({ path, resetLabel }) => dir(resetLabel, path)),
  ];
  // A blank evidence root would name the working folder.
  const entries = listed.filter(({ targetPath }) => targetPath.trim());
  const known = new Set(entries.map(({ targetPath }) => targetPathKey(targetPath)));
  // The copies in the safety snapshots are marked, too.
  const isSkipped = (path: string) => basename(path) === 'db_snapshot' || known.has(targetPathKey(path));
  // A change of the evidence root leaves the former one behind.
  const formerRoots = findManagedFolders(dataDir, isSkipped).map((path) => dir('former evidence root', path));
  return { dataDir, entries: [...entries, ...formerRoots] };
}
