import { randomUUID } from 'node:crypto';
import { join, win32 } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { EntityPhotoUpdate } from '../../db/cases/entity-photos.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { ChangedPhoto, PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import { isoNow } from '../../shared/values/time.ts';
import { throwIfAborted } from '../../utils/files/cancellation.ts';
import { registerVerifiedFiles, verifiedFile } from '../../utils/files/intake/register-verified-files.ts';
import type { FileOperation } from '../../utils/files/jobs/job-types.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { decodeEntityPhotoDataUrl, photoInvalid } from './decode-photo.ts';
import { entityPhotoFolder, removeFormerOriginal } from './entity-photo-storage.ts';
import { captureReceivedPhoto } from './received-photo.ts';

export interface PhotoRequest {
  readonly db: QelDb;
  readonly owner: PhotoOwner;
  readonly evidenceRoot: string;
  readonly dataDir: string;
  readonly operation: Pick<FileOperation, 'signal' | 'reportProgress'>;
  /** Refuses once the request may not go on; answers who acts. */
  assertCurrent(): string;
  /** The same where it may wait. */
  revalidate(): Promise<unknown>;
}

/** Takes in a photo from the page and gives it to its owner, in place of a former one. */
export async function intakeEntityPhoto(
  request: PhotoRequest,
  originalDataUrl: unknown,
  givenName: unknown,
): Promise<ChangedPhoto> {
  const { owner, dataDir, operation } = request;
  const { caseId, entityType, entityKey } = owner;
  const { signal, reportProgress } = operation;
  const startedAt = isoNow();
  const change = beginPhotoChange(request);
  const photo = decodeEntityPhotoDataUrl(originalDataUrl);
  const originalName = readPhotoName(givenName);
  const { intake, thumbnail } = await captureReceivedPhoto(photo, {
    finalPath: join(change.folder, `${randomUUID()}${photo.extension}`),
    context: { kind: 'entity-photo', workspaceId: dataDir, caseId, entityId: `${entityType}:${entityKey}` },
    operation,
    revalidate: change.revalidate,
  });
  const { finalPath, hash, sizeBytes, operationId } = intake;

  const register = () =>
    change.store({
      thumbnail,
      originalPath: finalPath,
      originalName,
      originalHash: hash,
      originalMime: photo.mimeType,
      originalSize: sizeBytes,
      verifiedIntake: {
        version: 1,
        sha256: hash,
        sizeBytes,
        startedAt,
        completedAt: isoNow(),
        operationId,
        sourceKind: 'received_upload_bytes',
      },
    });
  let stored: Pick<ChangedPhoto, 'vehiclesRevision'>;
  try {
    const published = await intake.publish();
    reportProgress({ currentStep: 'Verifying saved original', progress: 80 });
    const files = [verifiedFile(published)];
    stored = await registerVerifiedFiles({ files, register, signal, revalidate: change.revalidate });
  } catch (error) {
    await intake.discard(error);
    throw error;
  }
  reportProgress({ currentStep: 'Finishing photo registration', progress: 95 });
  const receiptId = `entity:${caseId}:${entityType}:${entityKey}`;
  const cleanupIncomplete = await change.cleanUp(() =>
    intake.completeRegistration({ receiptId, receiptHash: hash }),
  );
  return { committed: true, thumbnailDataUrl: thumbnail, cleanupIncomplete, ...stored };
}

export async function removeEntityPhoto(request: PhotoRequest): Promise<ChangedPhoto> {
  const change = beginPhotoChange(request);
  await change.revalidate();
  const stored = change.store(null);
  return { committed: true, cleanupIncomplete: await change.cleanUp(), ...stored };
}

/** Remembers the photo as it is now: whoever changes it meanwhile has changed it first. */
function beginPhotoChange({ db, owner, evidenceRoot, operation, assertCurrent, revalidate }: PhotoRequest) {
  const { caseId, entityType, entityKey } = owner;
  const { signal } = operation;
  const read = () => db.readEntityPhoto(caseId, entityType, entityKey);
  const assertChangeable = () => {
    const actor = assertCurrent();
    db.assertCaseMutable(caseId, { requireEditable: true });
    return actor;
  };
  assertChangeable();
  const { case_no } = db.assertCaseStorageIdentityUnique(caseId);
  const folder = entityPhotoFolder(evidenceRoot, case_no, owner);
  const former = read();
  if (!former) throw photoChanged('The selected entity no longer belongs to this case.');

  function check(): string {
    throwIfAborted(signal, 'Photo intake was canceled.');
    const actor = assertChangeable();
    if (isDeepStrictEqual(read(), former)) return actor;
    throw photoChanged('The selected photo changed. Reopen its details before saving.');
  }

  return {
    folder,

    async revalidate(): Promise<void> {
      await revalidate();
      check();
    },

    store: (update: EntityPhotoUpdate | null): Pick<ChangedPhoto, 'vehiclesRevision'> =>
      db.runDurableTransaction(() => {
        db.setCaseEntityPhoto(caseId, entityType, entityKey, update, check());
        if (entityType !== 'vehicle') return {};
        return { vehiclesRevision: db.readVehiclesRevision(caseId) };
      }),

    /** Removes the former original, and does the caller's last step. Answers whether anything is left: the change stands. */
    async cleanUp(lastStep?: () => Promise<void>): Promise<boolean> {
      const removeFormer = () => {
        if (!former.originalPath) return;
        throwIfAborted(signal, 'The former photo was kept.');
        assertCurrent();
        removeFormerOriginal(db, folder, former.originalPath);
      };
      let isIncomplete = false;
      for (const step of [removeFormer, lastStep]) {
        try {
          await step?.();
        } catch (error) {
          isIncomplete = true;
          logFor('case-ipc').warn('Entity photo cleanup failed.', { caseId, error: messageOf(error) });
        }
      }
      return isIncomplete;
    },
  };
}

const photoChanged = (message: string) => new QelError('ENTITY_PHOTO_CHANGED', message);

/** The name that the file had with its user, whatever system that is. */
function readPhotoName(given: unknown): string {
  const name = typeof given === 'string' ? win32.basename(given) : 'photo';
  if (name && Buffer.byteLength(name) <= 1024 && !/[^ -\uffff]/.test(name)) return name;
  throw photoInvalid('The original photo name is invalid.');
}
