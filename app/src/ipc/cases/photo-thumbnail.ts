/*
 * Makes a small JPEG data URL from a photo on disk, and turns a failure into one error with a
 * message for the user.
 */
import { FFMPEG_BLOCKED } from '../../media/ffmpeg-path.ts';
import { createPdfImageDataUri } from '../../media/pdf-image-derivative-service.ts';
import { codeOf, QelError } from '../../shared/errors.ts';
import { throwIfAborted } from '../../utils/files/index.ts';

/**
 * Base64 writes 3 bytes as 4 characters: 1,048,576 bytes make 349,526 groups, so 1,398,104
 * characters, and 1,398,136 with the 32 on top.
 */
const THUMBNAIL = {
  profiles: [3, 5, 7, 10].map((quality) => ({ longestEdge: 1280, quality })),
  /** The data URL of a JPEG of 1 MiB. */
  maxDataUriBytes: Math.ceil((1024 * 1024) / 3) * 4 + 32,
};

/** What the user reads if the photo isn't the reason. */
const REASONS: Readonly<Record<string, string>> = {
  FFMPEG_MISSING:
    'The reference photo could not be prepared, because FFmpeg is missing from this installation. Ask your administrator to install it.',
  FFMPEG_BLOCKED: `The reference photo could not be prepared. ${FFMPEG_BLOCKED}`,
};

/** Returns a JPEG data URL. */
export async function makeThumbnail(path: string, tempRoot: string, signal: AbortSignal): Promise<string> {
  try {
    // Without `await`, a rejection would pass by the `catch` below.
    return await createPdfImageDataUri(path, { ...THUMBNAIL, tempRoot, signal });
  } catch (cause) {
    // Comes first, so that a cancellation isn't reported as a bad photo.
    throwIfAborted(signal, 'Photo intake was canceled.');
    throw new QelError(
      'ENTITY_PHOTO_DERIVATIVE_FAILED',
      REASONS[codeOf(cause)] ??
        'The reference photo could not be prepared. Try another image or contact support.',
      { cause },
    );
  }
}
