import { codeOf, QelError } from '../../../shared/errors.ts';
import { flagsOf, markPublication, publicationOf } from '../failure-flags.ts';

/** On Windows, the code of a file that a scanner blocks or a cloud can't deliver: Node.js has no names for these. */
export const BLOCKED_FILE = 'UNKNOWN';
export const BLOCKED_FILE_TEXT =
  'Windows could not open the file; a virus scanner may have blocked it, or OneDrive could not download it';

const SENTENCES: Readonly<Record<string, string>> = {
  ENOENT: 'The source file was not found.',
  EACCES: 'File access was denied.',
  EPERM: 'File access was denied.',
  EBUSY: 'The file is in use.',
  ENOSPC: 'There is insufficient free space for the file operation.',
  EROFS: 'The destination drive is read-only.',
  EIO: 'The file could not be read or written.',
  EISDIR: 'The destination is the name of a folder. Choose another name.',
  [BLOCKED_FILE]: `${BLOCKED_FILE_TEXT}.`,
  EXDEV: 'The capture and destination must use the same storage volume.',
  EEXIST: 'The destination already exists. Its original bytes were preserved.',
  ENAMETOOLONG: 'The selected file path is too long.',
  FILE_JOB_PUBLICATION_PARTIAL:
    'File outputs were published, but cleanup could not be completed. Retained previous outputs require recovery.',
};
const WINDOWS_PATH_LIMIT = 260;

/** Replaces a system error's message with our own sentence, without private paths. Keeps the flags. */
export function toSafeFailure(failure: Error, platform: NodeJS.Platform = process.platform): Error {
  const code = codeOf(failure);
  const sentence = SENTENCES[code];
  if (!sentence) return failure;
  const flags = flagsOf(failure);
  const isDestinationMissing = code === 'ENOENT' && flags.side === 'destination';
  const destPathLength = flags.destPathLength ?? (failure as NodeJS.ErrnoException).path?.length;
  const message = isDestinationMissing ? uncreated(destPathLength, platform) : sentence;
  const safe = new QelError(code, message, {
    ...flags,
    ...(isDestinationMissing && { destPathLength }), // The new error has no path.
    cause: failure,
  });
  const publication = publicationOf(failure);
  return publication ? markPublication(safe, publication) : safe;
}

/** Windows has no code of its own for a file that it doesn't let a program create. */
function uncreated(length = 0, platform: NodeJS.Platform): string {
  if (length < WINDOWS_PATH_LIMIT) {
    return platform === 'win32'
      ? 'Windows refused to create the file there. Its protection against ransomware may block Kestrune; choose another folder or ask your administrator.'
      : 'The destination folder was not found. Choose another one.';
  }
  return `The destination path could not be written. It is ${length} characters long, longer than Windows allows (260 characters); choose a destination closer to the drive root.`;
}
