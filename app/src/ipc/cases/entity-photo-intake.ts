import { randomUUID } from 'node:crypto';
import { join, win32 } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { EntityPhotoUpdate } from '../../db/cases/entity-photos.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { ChangedPhoto, PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import {
  type FileOperation,
  type IntakeProgress,
  takeInOriginal,
  throwIfAborted,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { validateCanonicalManagedPath } from '../../utils/storage/managed-storage.ts';
import { decodeEntityPhotoDataUrl, photoInvalid } from './decode-photo.ts';
import { entityPhotoFolder, removeFormerOriginal } from './entity-photo-storage.ts';
import { makeThumbnail } from './photo-thumbnail.ts';

export interface PhotoRequest {
  readonly db: QelDb;
  readonly owner: PhotoOwner;
  readonly evidenceRoot: string;
  readonly dataDir: string;
  readonly operation: Pick<FileOperation, 'signal' | 'reportProgress'>;
  /** Throws once the request may not go on; returns the actor. */
  assertCurrent(): string;
  /** The same check, where it may wait. */
  revalidate(): Promise<unknown>;
}

/** The part of the progress bar that each intake step fills, under the photo's own name for the step. */
const STEPS: Readonly<Record<IntakeProgress['currentStep'], [name: string, from: number, to: number]>> = {
  'Checking uploaded original': ['Checking uploaded original', 0, 30],
  'Capturing original': ['Saving verified original', 40, 75],
  'Publishing original': ['Saving verified original', 75, 75],
  'Verifying saved original': ['Verifying saved original', 80, 80],
};

/** Takes in a photo from the page and gives it to its owner, in place of a former one. */
export async function intakeEntityPhoto(
  request: PhotoRequest,
  originalDataUrl: unknown,
  givenName: unknown,
): Promise<ChangedPhoto> {
  const { db, owner, dataDir, operation, revalidate } = request;
  const { caseId, entityType, entityKey } = owner;
  const { signal, reportProgress } = operation;
  const change = beginPhotoChange(request);
  const { bytes, extension, mimeType } = decodeEntityPhotoDataUrl(originalDataUrl);
  const originalName = readPhotoName(givenName);
  // Checked from the data folder down, since the evidence root may not exist yet.
  if (!validateCanonicalManagedPath(dataDir, change.folder).ok) {
    throw new QelError('ENTITY_PHOTO_STORAGE', 'Entity photo storage could not be safely verified.');
  }

  let thumbnail = '';
  let isFormerRemoved = false;
  const outcome = await takeInOriginal({
    kind: 'entity-photo',
    db,
    dataDir,
    caseId,
    entityId: `${entityType}:${entityKey}`,
    source: {
      bytes,
      extension,
      async inspect(path, tempFolder) {
        reportProgress({ currentStep: 'Preparing reference photo', progress: null });
        thumbnail = await makeThumbnail(path, tempFolder, signal);
      },
    },
    finalPath: join(change.folder, `${randomUUID()}${extension}`),
    signal,
    reportProgress({ currentStep, progress = 0, ...byteCounts }) {
      const [name, from, to] = STEPS[currentStep];
      reportProgress({
        currentStep: name,
        progress: Math.round(from + ((to - from) * progress) / 100),
        ...byteCounts,
      });
    },
    revalidate,
    assertCurrent: change.check,
    register: ({ path, sha256, sizeBytes, verifiedIntake }) =>
      change.store({
        thumbnail,
        originalPath: path,
        originalName,
        originalHash: sha256,
        originalMime: mimeType,
        originalSize: sizeBytes,
        verifiedIntake,
      }),
    afterCommit() {
      reportProgress({ currentStep: 'Finishing photo registration', progress: 95 });
      isFormerRemoved = change.removeFormer();
    },
    receiptId: () => `entity:${caseId}:${entityType}:${entityKey}`,
  });
  if (outcome.status !== 'registered') throw outcome.error;
  const cleanupIncomplete = !isFormerRemoved || outcome.cleanupIncomplete;
  return { committed: true, thumbnailDataUrl: thumbnail, cleanupIncomplete, ...outcome.result };
}

export async function removeEntityPhoto(request: PhotoRequest): Promise<ChangedPhoto> {
  const change = beginPhotoChange(request);
  await request.revalidate();
  // Durable, or a power cut could bring back a record whose file is already deleted.
  const stored = request.db.runDurableTransaction(() => change.store(null));
  return { committed: true, cleanupIncomplete: !change.removeFormer(), ...stored };
}

/** Remembers the current photo, so that `check` can refuse when another request has changed it. */
function beginPhotoChange({ db, owner, evidenceRoot, dataDir, operation, assertCurrent }: PhotoRequest) {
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

    check,

    /** Call it inside a transaction. */
    store(update: EntityPhotoUpdate | null): Pick<ChangedPhoto, 'vehiclesRevision'> {
      db.setCaseEntityPhoto(caseId, entityType, entityKey, update, check());
      return entityType === 'vehicle' ? { vehiclesRevision: db.readVehiclesRevision(caseId) } : {};
    },

    /** Returns whether the former original is gone. A failure doesn't undo the committed change. */
    removeFormer(): boolean {
      if (!former.originalPath) return true;
      try {
        throwIfAborted(signal, 'The former photo was kept.');
        assertCurrent();
        removeFormerOriginal(db, { dataDir, caseNo: case_no, owner, filePath: former.originalPath });
        return true;
      } catch (error) {
        logFor('case-ipc').warn('Entity photo cleanup failed.', { caseId, error: messageOf(error) });
        return false;
      }
    },
  };
}

const photoChanged = (message: string) => new QelError('ENTITY_PHOTO_CHANGED', message);

/** The base name of the user's file; `win32` knows both separators. */
function readPhotoName(given: unknown): string {
  const name = typeof given === 'string' ? win32.basename(given) : 'photo';
  if (name && Buffer.byteLength(name) <= 1024 && !/[^ -\uffff]/.test(name)) return name;
  throw photoInvalid('The original photo name is invalid.');
}
