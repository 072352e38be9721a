import { codeOf, QelError } from '../../../shared/errors.ts';
import { flagsOf, markPublication, publicationOf } from '../failure-flags.ts';

/** The code of a file that a virus scanner blocks on Windows: Node.js has no name of its own for it. */
export const BLOCKED_FILE = 'UNKNOWN';
export const BLOCKED_FILE_TEXT = 'Windows refused to open the file; a virus scanner may have blocked it';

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
export function toSafeFailure(failure: Error): Error {
  const code = codeOf(failure);
  const sentence = SENTENCES[code];
  if (!sentence) return failure;
  const flags = flagsOf(failure);
  const isDestinationMissing = code === 'ENOENT' && flags.side === 'destination';
  const message = isDestinationMissing ? unwritable(flags.destPathLength) : sentence;
  const safe = new QelError(code, message, { ...flags, cause: failure });
  const publication = publicationOf(failure);
  return publication ? markPublication(safe, publication) : safe;
}

/** Windows has no code of its own for a destination that it can't create. */
function unwritable(length = 0): string {
  if (length < WINDOWS_PATH_LIMIT) {
    return 'The destination path could not be written. It may be longer than Windows allows (260 characters); choose a destination closer to the drive root.';
  }
  return `The destination path could not be written. It is ${length} characters long, longer than Windows allows (260 characters); choose a destination closer to the drive root.`;
}
