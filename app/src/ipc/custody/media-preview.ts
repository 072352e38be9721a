/** Whether a file can be an item's photo, and its previews. Those are optional, so their failures are only logged. */
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import type { EvidenceAccessRow } from '../../db/evidence/evidence-lookups.ts';
import { createPdfImageDataUri } from '../../media/pdf-image-derivative-service.ts';
import type { StoredPhotoPreview } from '../../shared/custody/custody-media.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { assertFileIdentity, runFileJob, type StoredOriginal } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { classifyManagedEvidencePath } from '../../utils/storage/managed-evidence-ownership.ts';

const PREVIEW = {
  profiles: [
    { longestEdge: 800, quality: 5 },
    { longestEdge: 512, quality: 7 },
    { longestEdge: 320, quality: 9 },
  ],
  maxDataUriBytes: 512 * 1024,
};

const logFailure = (error: unknown) =>
  logFor('custody').warn('A photo preview could not be made.', { error: messageOf(error) });

/** Whether FFmpeg is missing, or the system has blocked it: that says nothing about the photo. */
const cannotConvert = (error: unknown): boolean => codeOf(error).startsWith('FFMPEG_');

/** Refuses a file that can't be shown: as a photo, it would block its item's custody report and every package. */
export async function assertPicture(path: string, signal: AbortSignal): Promise<void> {
  try {
    await createPdfImageDataUri(path, { ...PREVIEW, signal });
  } catch (cause) {
    if (signal.aborted || cannotConvert(cause)) return;
    const message = `“${basename(path)}” can't be read as a picture. Choose a JPEG, PNG, WebP, GIF or BMP file.`;
    throw new QelError('QEL_NO_PICTURE', message, { cause });
  }
}

/** The preview of a photo that was just registered, or '' unless it was made from exactly the registered bytes. */
export async function storedPreview(saved: StoredOriginal, signal: AbortSignal): Promise<string> {
  try {
    assertFileIdentity(saved.identity);
    const dataUri = await createPdfImageDataUri(saved.path, { ...PREVIEW, signal });
    const { hash } = await runFileJob('hashFile', { filePath: saved.path }, { signal, broadcast: false });
    assertFileIdentity(saved.identity);
    return hash === saved.sha256 ? dataUri : '';
  } catch (error) {
    logFailure(error);
    return '';
  }
}

/** Shows the photo as it is now; it is not compared with its baseline. A file outside the storage isn't shown. */
export async function readPhysicalEvidenceImageDataUri(
  { id: evidenceId, case_no: caseNo, image_path: filePath }: EvidenceAccessRow,
  managedStorageBase: string,
): Promise<StoredPhotoPreview> {
  const claim = { filePath, caseNo: caseNo ?? '', role: 'custody', evidenceId, managedStorageBase } as const;
  if (!filePath || !classifyManagedEvidencePath(claim).ok) return { ok: false };
  try {
    const before = stampOf(filePath);
    const dataUri = await createPdfImageDataUri(filePath, PREVIEW);
    return stampOf(filePath) === before ? { ok: true, dataUri } : { ok: false };
  } catch (error) {
    logFailure(error);
    return cannotConvert(error) ? { ok: false, reason: messageOf(error) } : { ok: false };
  }
}

function stampOf(path: string): string {
  const { size, mtimeNs, ctimeNs, ino } = statSync(path, { bigint: true });
  return [size, mtimeNs, ctimeNs, ino].join();
}
