/** Takes in an item's photo or attached file. The version that it replaces stays in the item's folder. */
import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { ATTACHED_MESSAGES, MEDIA_COLUMNS, type MediaRole } from '../../db/custody/baseline-records.ts';
import { evidenceLabel } from '../../db/evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../../db/evidence/evidence-statements.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { AttachedFile, AttachedMedia, AttachedPhoto } from '../../shared/custody/custody-media.ts';
import { QelError } from '../../shared/errors.ts';
import {
  type FileOperation,
  type PickedPath,
  type StoredOriginal,
  takeInOriginal,
  uniquePath,
} from '../../utils/files/index.ts';
import {
  getPhysicalEvidenceAttachmentDest,
  getPhysicalEvidenceImageDest,
  validateCanonicalManagedPath,
} from '../../utils/storage/managed-storage.ts';
import type { Call } from '../access/call.ts';
import { assertPicture, storedPreview } from './media-preview.ts';

export interface MediaRequest {
  readonly db: QelDb;
  readonly dataDir: string;
  readonly evidenceRoot: string;
  /** The item as it was before the file was chosen. */
  readonly existing: EvidenceRow;
  /**
   * The file that the user chose. Its name survives as the attachment's name, while hash and size
   * are taken from the stored copy.
   */
  readonly sourcePath: PickedPath;
  readonly call: Pick<Call, 'assertCurrent' | 'revalidate'>;
  readonly operation: Pick<FileOperation, 'signal' | 'reportProgress'>;
  readonly operationId?: string;
}

/**
 * Keyed by media role, so that one intake path serves both kinds and only the destination differs.
 */
const DESTINATIONS = { photo: getPhysicalEvidenceImageDest, attachment: getPhysicalEvidenceAttachmentDest };
const ONE_FILE = { fileIndex: 1, fileCount: 1 };

/**
 * The picture is tested before anything is taken in, and the preview is made from the stored
 * original after registration. An empty preview therefore only sets a flag; the photo stays
 * attached.
 */
export async function attachPhysicalEvidencePhoto(request: MediaRequest): Promise<AttachedPhoto> {
  const { signal, reportProgress } = request.operation;
  reportProgress({ ...ONE_FILE, currentStep: 'Checking the picture' });
  await assertPicture(request.sourcePath, signal);
  const { attached, original } = await attachEvidenceMedia('photo', request);
  reportProgress({ ...ONE_FILE, currentStep: 'Preparing preview' });
  const dataUri = await storedPreview(original, signal);
  return { ...attached, imagePath: original.path, dataUri, ...(!dataUri && { previewUnavailable: true }) };
}

/**
 * Unlike a photo, an attachment gets no picture test and no preview.
 */
export async function attachPhysicalEvidenceFile(request: MediaRequest): Promise<AttachedFile> {
  const { attached, original } = await attachEvidenceMedia('attachment', request);
  const { sha256: attachmentHash, sizeBytes } = original;
  return { ...attached, attachmentName: basename(request.sourcePath), attachmentHash, sizeBytes };
}

/**
 * The part that both roles share: choose and validate a destination, take the file in, and
 * register it on the item. It returns the stored original so that each caller can add its own
 * fields.
 */
async function attachEvidenceMedia(role: MediaRole, request: MediaRequest) {
  const { db, dataDir, evidenceRoot, existing, sourcePath, call, operation, operationId } = request;
  const { id: evidenceId, case_id: caseId } = existing;
  const finalPath = uniquePath(DESTINATIONS[role](evidenceRoot, evidenceId, sourcePath));
  // The destination is validated before the intake starts, so a refused place never receives a
  // file.
  const place = validateCanonicalManagedPath(dataDir, finalPath);
  if (!place.ok) throw new QelError('UNSAFE_EVIDENCE_ROOT', place.reason);

  const outcome = await takeInOriginal({
    kind: `custody-${role}-intake`,
    db,
    dataDir,
    caseId,
    entityId: String(evidenceId),
    source: { path: sourcePath },
    finalPath,
    signal: operation.signal,
    operationId,
    // Progress is spread last, so values from the intake win over the fixed “1 of 1”.
    reportProgress: (progress) => operation.reportProgress({ ...ONE_FILE, ...progress }),
    revalidate: call.revalidate,
    // The same check runs again at the start of register, so a change that comes in between still
    // stops the database write.
    assertCurrent: () => checkItem(role, request),
    register: (original) => register(role, request, original),
    // Item 12 with intake operation abc gives “evidence-media:12:abc”, so each intake of the same
    // item has its own receipt.
    receiptId: (_, { verifiedIntake }) => `evidence-media:${evidenceId}:${verifiedIntake.operationId}`,
  });
  // Any status but registered becomes an exception, so the success object below is built only for
  // a registered file.
  if (outcome.status !== 'registered') throw outcome.error;
  const { original, cleanupIncomplete } = outcome;
  const attached: AttachedMedia = {
    ok: true,
    committed: true,
    evidenceId,
    ...(cleanupIncomplete && { cleanupIncomplete }),
  };
  return { attached, original };
}

/** Throws if another request has changed the item's type or this medium. A rename doesn't count. */
function checkItem(role: MediaRole, { db, existing, call }: MediaRequest) {
  // Returns the current actor and the fresh row, so that register works with these and not with
  // the older request.
  const { actor } = call.assertCurrent();
  const row = db.requireEvidenceInCase({ caseId: existing.case_id, evidenceId: existing.id });
  db.assertCaseMutable(row.case_id);
  // The three values that must not have moved since the file was chosen. For a photo the last is
  // false on both sides, so a changed attachment hash doesn't block it.
  const guardOf = (item: EvidenceRow) => [
    item.item_type,
    item[MEDIA_COLUMNS[role]],
    role === 'attachment' && item.attachment_hash,
  ];
  if (isDeepStrictEqual(guardOf(row), guardOf(existing))) return { actor, row };
  throw new Error('Evidence changed while attaching its media. Reload the item and try again.');
}

/** The audit row is the file's baseline: its message and metadata are read back by every custody check. */
function register(role: MediaRole, request: MediaRequest, original: StoredOriginal): void {
  const { db, sourcePath } = request;
  const { path, sha256, sizeBytes, verifiedIntake } = original;
  // Checked again right before the writes. It must stay ahead of setEvidenceMedia, because the row
  // it returns still names the previous file.
  const { actor, row } = checkItem(role, request);
  // An empty path becomes null, so that retainedPrevious is true only if there was a file.
  const previousFilePath = row[MEDIA_COLUMNS[role]] || null;
  // A photo sets its path alone; an attachment sets path, name and hash together, so they always
  // describe the same file.
  db.setEvidenceMedia(
    row.id,
    role === 'photo'
      ? { imagePath: path }
      : { attachmentPath: path, attachmentName: basename(sourcePath), attachmentHash: sha256 },
  );
  // A blank actor is logged as “User”. The previous hash is added for attachments only and is null
  // when there was no earlier file, whatever the row's hash column holds.
  db.addLog({
    level: 'Audit',
    category: 'Custody',
    caseId: row.case_id,
    actor: actor.trim() || 'User',
    message: `${ATTACHED_MESSAGES[role]} ${evidenceLabel(row)}`,
    meta: {
      evidenceId: row.id,
      mediaType: role,
      filePath: path,
      previousFilePath,
      ...(role === 'attachment' && { previousSha256: previousFilePath && row.attachment_hash }),
      retainedPrevious: previousFilePath !== null,
      sha256,
      sizeBytes,
      verifiedIntake,
    },
  });
}
