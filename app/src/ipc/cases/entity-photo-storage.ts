import { join } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { messageOf } from '../../shared/errors.ts';
import { type MutationWarning, mutationWarning } from '../../shared/mutation-result.ts';
import {
  captureArtifactPathIdentity,
  isDescendantPath,
  leaveToBackup,
  removeOwnedDestination,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { classifyManagedEvidencePath } from '../../utils/storage/managed-evidence-ownership.ts';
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

interface FormerOriginal {
  readonly dataDir: string;
  readonly caseNo: string;
  readonly owner: PhotoOwner;
  readonly filePath: string;
}

/**
 * Deletes an original that its entity no longer names, also below an earlier evidence root. Refuses a file that was
 * replaced, or that another record may use.
 */
export function removeFormerOriginal(
  { isOriginalInUse }: Pick<QelDb, 'isOriginalInUse'>,
  { dataDir, caseNo, owner, filePath }: FormerOriginal,
): void {
  const claim = { role: 'entity', filePath, caseNo, managedStorageBase: dataDir } as const;
  const ownership = classifyManagedEvidencePath(claim);
  if (!ownership.ok || !isDescendantPath(entityPhotoFolder(ownership.impliedRoot, caseNo, owner), filePath)) {
    throw new Error('The photo lies outside the folder of its owner.');
  }
  const identity = captureArtifactPathIdentity(filePath);
  if (isOriginalInUse(filePath)) throw new Error('Another record has the same photo.');
  if (!leaveToBackup(dataDir, filePath)) removeOwnedDestination(identity, filePath);
}

/**
 * The same after a committed change. A failure doesn't undo the change, and returns a warning for the user. The commit
 * must be durable, or a power cut could bring back a record of the deleted file.
 */
export function removeManagedEntityPhoto(
  { caseDb, dataDir }: Pick<IpcHandlerContext, 'caseDb' | 'dataDir'>,
  owner: PhotoOwner,
  filePath: string,
): MutationWarning[] {
  if (!filePath) return [];
  const { caseId } = owner;
  const db = caseDb.ensureDb();
  try {
    const { case_no: caseNo } = db.assertCaseStorageIdentityUnique(caseId);
    removeFormerOriginal(db, { dataDir, caseNo, owner, filePath });
    return [];
  } catch (error) {
    const message = 'The original of a removed photo is still on disk.';
    const meta = { filePath, error: messageOf(error) };
    log.warn(message, { caseId, ...meta });
    db.addLog({ level: 'Warning', category: 'File', caseId, actor: 'System', message, meta });
    return [mutationWarning('photo_kept', `${message} The case's timeline names the file.`)];
  }
}
