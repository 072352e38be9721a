import { join } from 'node:path';
import { createPdfImageDataUri } from '../../media/pdf-image-derivative-service.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import { throwIfAborted } from '../../utils/files/cancellation.ts';
import { assertFileIdentity } from '../../utils/files/capture/file-identity.ts';
import { flagsOf } from '../../utils/files/failure-flags.ts';
import {
  captureIntakeOriginal,
  type IntakeOriginalCapture,
  type IntakeRequest,
} from '../../utils/files/intake/intake-original.ts';
import { runFileJob } from '../../utils/files/jobs/file-jobs.ts';
import type { FileOperation } from '../../utils/files/jobs/job-types.ts';
import { getIntegrityStaging } from '../../utils/files/staging/integrity-staging.ts';
import type { IntegrityStagingOperation } from '../../utils/files/staging/staging-types.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { DecodedPhoto } from './decode-photo.ts';

/** Room for whatever else is written while the thumbnail is made. */
const THUMBNAIL_WORK_BYTES = 16 * 1024 * 1024;

const THUMBNAIL = {
  profiles: [3, 5, 7, 10].map((quality) => ({ longestEdge: 1280, quality })),
  /** The data address of a JPEG of 1 MiB. */
  maxDataUriBytes: Math.ceil((1024 * 1024) / 3) * 4 + 32,
};

interface Capture extends Required<Pick<IntakeRequest, 'finalPath' | 'context' | 'revalidate'>> {
  readonly operation: Pick<FileOperation, 'signal' | 'reportProgress'>;
}

export interface ReceivedPhoto {
  readonly intake: IntakeOriginalCapture;
  /** A JPEG data address. */
  readonly thumbnail: string;
}

/** Stores bytes from the page as a file that only we know, makes the thumbnail of it, and copies it to its hidden place. */
export async function captureReceivedPhoto(
  { bytes, extension }: DecodedPhoto,
  { operation: { signal, reportProgress }, revalidate, ...destination }: Capture,
): Promise<ReceivedPhoto> {
  const staging = getIntegrityStaging();
  const estimatedBytes = 2 * bytes.length + THUMBNAIL_WORK_BYTES;
  const folder = await staging.begin({ estimatedBytes, signal });
  const sourcePath = join(folder.directory, `original${extension}`);
  let isHandedOver = false;
  try {
    await revalidate();
    reportProgress({ currentStep: 'Checking uploaded original', progress: 0 });
    const options = { broadcast: false, signal };
    const received = await runFileJob('captureReceivedBytes', { bytes, destPath: sourcePath }, options);
    await revalidate();
    reportProgress({ currentStep: 'Preparing reference photo', progress: null });
    const thumbnail = await makeThumbnail(sourcePath, folder.directory, signal);
    await revalidate();
    reportProgress({ currentStep: 'Saving verified original', progress: 40 });
    assertFileIdentity(received.preparedIdentity); // Thumbnail and copy are made of the bytes that came in.
    const intake = await captureIntakeOriginal({
      ...destination,
      sourcePath,
      revalidate,
      signal,
      staging: {
        ...staging,
        // The journal joins the private file: from here on they are removed together, or kept for recovery.
        async begin() {
          isHandedOver = true;
          return folder;
        },
      },
    });
    return { intake, thumbnail };
  } catch (error) {
    if (!isHandedOver) await abandon(folder, error);
    throw error;
  }
}

async function makeThumbnail(path: string, tempRoot: string, signal: AbortSignal): Promise<string> {
  try {
    return await createPdfImageDataUri(path, { ...THUMBNAIL, tempRoot, signal });
  } catch (cause) {
    throwIfAborted(signal, 'Photo intake was canceled.');
    throw new QelError(
      'ENTITY_PHOTO_DERIVATIVE_FAILED',
      'The reference photo could not be prepared. Try another image or contact support.',
      { cause },
    );
  }
}

/** What can't be removed now waits for the sweep. */
async function abandon(folder: IntegrityStagingOperation, failure: unknown): Promise<void> {
  const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(failure);
  if (cleanupIncomplete || workerDrainIncomplete) return folder.retain();
  await folder.cleanup().catch((error) => {
    logFor('case-ipc').warn('A private photo could not be removed yet.', { error: messageOf(error) });
  });
}
