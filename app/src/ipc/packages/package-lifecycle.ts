/**
 * Deletes a package's record together with its ZIP or folder. The package is first renamed, which fails while another
 * program uses it and can be undone; then the record is deleted; then the renamed package is removed. Anything else that
 * now stands at the recorded path stays: it is the user's own.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import type { PackageDeletion } from '../../shared/packages/package-deletion.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isNameTaken,
  isSamePath,
  removeTreeSync,
  renamePathSync,
  supportsHardLinks,
} from '../../utils/files/index.ts';
import { isBlockedExternalRoot, isForeignShare } from '../../utils/storage/managed-storage.ts';

export interface PackageDeletionRequest {
  readonly dbInst: QelDb;
  readonly caseId: number;
  readonly packageId: number;
  readonly actor: string;
  /** Whether the recorded path still holds the package (`isPackageUnchanged`). */
  readonly isUnchanged: boolean;
}

const OTHER_ARTIFACT =
  'The package record was deleted. Nothing proves that what is at its path is still the package as it was exported, so QEL left it there.';

const ON_A_SHARE =
  'The package record was deleted. The package is on a network share, which QEL does not open by itself, so it is still there.';

interface Quarantine {
  readonly originalPath: string;
  readonly quarantinePath: string;
  readonly identity: ArtifactPathIdentity;
}

export function deletePackageWithArtifact(request: PackageDeletionRequest): PackageDeletion {
  const { dbInst: db, caseId, packageId, actor, isUnchanged } = request;
  if (!(caseId > 0 && packageId > 0)) return { ok: false, error: 'A valid case and package are required.' };
  db.assertCaseMutable(caseId);
  const packages = db.listPackages(caseId);
  const filePath = packages.find(({ id }) => id === packageId)?.filePath.trim();
  if (filePath === undefined) return { ok: false, error: 'Package not found.' };
  const isOnShare = isForeignShare(filePath);
  // An export takes only a free name: if a later package has this path, the file there is the later one.
  const hasFile =
    filePath &&
    !isOnShare &&
    !packages.some((other) => other.id > packageId && isSamePath(other.filePath, filePath));
  const isOther = Boolean(hasFile) && !isUnchanged && isNameTaken(filePath);
  if (hasFile) db.assertNoForeignCaseArtifactOverlap(caseId, [filePath]);
  const moved = hasFile && !isOther ? quarantine(filePath) : null;

  try {
    if (moved) assertTree(moved, moved.quarantinePath);
    // Durable, or a power cut could bring back the record of a package that is gone.
    const deleted = db.runDurableTransaction(() => db.deletePackage(caseId, packageId, { actor }));
    if (!deleted.ok) throw new Error(deleted.error);
  } catch (cause) {
    throw new QelError(
      'QEL_PACKAGE_DELETE_FAILED',
      `Package deletion failed and was rolled back: ${messageOf(cause)}`,
      { cause, rollbackErrors: moved ? moveBack(moved) : [] },
    );
  }
  if (isOnShare) return { ok: true, artifactMissing: false, warning: ON_A_SHARE };
  if (isOther) return { ok: true, artifactMissing: false, warning: OTHER_ARTIFACT };
  if (!moved) return { ok: true, artifactMissing: true };

  const { quarantinePath } = moved;
  try {
    db.assertNoForeignCaseArtifactOverlap(caseId, [quarantinePath, filePath]);
    removeTreeSync(quarantinePath, { verify: (isRetry) => assertTree(moved, quarantinePath, isRetry) });
    return { ok: true, artifactMissing: false };
  } catch (error) {
    const cleanupErrors = [{ quarantinePath, error: messageOf(error) }];
    return { ok: true, artifactMissing: false, cleanupIncomplete: true, cleanupErrors };
  }
}

const assertTree = ({ identity }: Pick<Quarantine, 'identity'>, path: string, allowMissingChildren = false) =>
  assertArtifactPathIdentity(identity, path, { recursive: true, allowMissingChildren });

/** Returns null if the package is already gone. */
function quarantine(originalPath: string): Quarantine | null {
  try {
    if (!isAbsolute(originalPath) || isBlockedExternalRoot(originalPath)) {
      throw new Error('The recorded package artifact is an unsafe root or relative path.');
    }
    const identity = captureArtifactPathIdentity(originalPath, { recursive: true });
    if (!identity.exists) return null;
    const quarantinePath = join(
      dirname(originalPath),
      `.${basename(originalPath)}.qel-delete-${randomUUID()}`,
    );
    const hasStableIds = supportsHardLinks(dirname(originalPath));
    renamePathSync(originalPath, quarantinePath, { verify: () => assertTree({ identity }, originalPath) });
    // On FAT a rename gives a new file id, and the old one would refuse both the deletion and the way back.
    const current = hasStableIds
      ? identity
      : captureArtifactPathIdentity(quarantinePath, { recursive: true });
    return { originalPath, quarantinePath, identity: current };
  } catch (cause) {
    throw new QelError(
      'QEL_PACKAGE_ARTIFACT_LOCKED',
      `Package deletion was stopped before the database changed: ${messageOf(cause)}`,
      { cause },
    );
  }
}

/** Returns what could not be moved back. */
function moveBack(moved: Quarantine) {
  const { originalPath, quarantinePath } = moved;
  function verify(): void {
    if (isNameTaken(originalPath)) throw new Error('Another file has taken the name of the package.');
    assertTree(moved, quarantinePath);
  }
  try {
    renamePathSync(quarantinePath, originalPath, { verify });
    return [];
  } catch (error) {
    return [{ originalPath, quarantinePath, error: messageOf(error) }];
  }
}
