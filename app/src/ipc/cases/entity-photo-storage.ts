import { join } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { messageOf } from '../../shared/errors.ts';
import {
  captureArtifactPathIdentity,
  isDescendantPath,
  removeOwnedDestination,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { buildCaseEntityPhotoDirectory, sanitizeSegment } from '../../utils/storage/managed-storage.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

const log = logFor('case-ipc');

/** The folder in which an entity has the originals of its photos. */
export const entityPhotoFolder = (
  evidenceRoot: string,
  caseNo: string,
  { entityType, entityKey }: PhotoOwner,
): string =>
  join(buildCaseEntityPhotoDirectory(evidenceRoot, caseNo), entityType, sanitizeSegment(String(entityKey)));

/**
 * Deletes an original that its entity no longer names. Refuses a file that was replaced, or that another record may
 * use.
 */
export function removeFormerOriginal(
  { isOriginalInUse }: Pick<QelDb, 'isOriginalInUse'>,
  folder: string,
  filePath: string,
): void {
  if (!isDescendantPath(folder, filePath)) throw new Error('The photo lies outside the folder of its owner.');
  const identity = captureArtifactPathIdentity(filePath);
  if (isOriginalInUse(filePath)) throw new Error('Another record has the same photo.');
  removeOwnedDestination(identity, filePath);
}

/**
 * The same after a committed change; a failure doesn't undo the change. The commit must be durable, or a power cut
 * could bring back a record of the deleted file.
 */
export function removeManagedEntityPhoto(
  { caseDb, settings }: Pick<IpcHandlerContext, 'caseDb' | 'settings'>,
  owner: PhotoOwner,
  filePath: string,
): void {
  if (!filePath) return;
  try {
    const db = caseDb.ensureDb();
    const { case_no } = db.assertCaseStorageIdentityUnique(owner.caseId);
    removeFormerOriginal(
      db,
      entityPhotoFolder(settings.getConfiguredEvidenceRoot(), case_no, owner),
      filePath,
    );
  } catch (error) {
    log.warn('Entity photo cleanup failed.', { caseId: owner.caseId, error: messageOf(error) });
  }
}
