/** Puts the failure of one file into words. */
import { codeOf, QelError } from '../../../shared/errors.ts';
import type { NotImportedFile } from '../../../shared/evidence/import-result.ts';
import { type MutationWarning, mutationWarning } from '../../../shared/mutation-result.ts';
import { readRecord } from '../../../shared/values/read.ts';
import {
  BLOCKED_FILE,
  BLOCKED_FILE_TEXT,
  flagsOf,
  NOT_A_FILE,
  toSafeFailure,
} from '../../../utils/files/index.ts';
import type { SelectedFile } from './selected-files.ts';

/** How many files a message, a warning or a trace row names. */
export const MAX_NAMED_FILES = 8;

/**
 * `label` has no final period because `sentenceOf` and the warning add their own punctuation,
 * while `note` is a whole sentence with its period.
 */
interface Cause {
  readonly cause: string;
  readonly label: string;
  readonly note?: string;
}

export interface Interruption {
  readonly cause: string;
  /** Why the first of `notImported` is missing. */
  readonly reason: string;
  /** The interrupted file first, then every file after it. */
  readonly notImported: readonly NotImportedFile[];
  /** Its code is the result's reason, its message the result's message. */
  readonly warning: MutationWarning;
  /**
   * Goes into the trace row even when nothing was registered and the import then rejects.
   */
  readonly traceMeta: object;
}

const FILE_CHANGED = { cause: 'file_changed', label: 'The file changed while it was being copied' };
const LOCATION_UNVERIFIED = {
  cause: 'location_unverified',
  label: 'The location of the selected file or of the case folder could not be verified',
  note: 'Links, junctions and moved folders are not supported.',
};
/**
 * Both cancel codes share this object, and `describeInterruption` recognises a cancel by its
 * `cause`, so another cancel code needs only a new entry in `CAUSES`.
 */
const CANCELED = { cause: 'canceled', label: 'Canceled' };
const ACCESS_DENIED = { cause: 'access_denied', label: 'Access denied' };
/**
 * Kept apart from a plain failure because the file may or may not have been registered; its
 * outcome then reads `unknown`.
 */
export const OUTCOME_UNKNOWN = 'registration_outcome_unknown';

/**
 * Keyed by error code. `ENOENT` can mean the source here only because `causeOf` handles a missing
 * destination before it looks in this table.
 */
const CAUSES: Readonly<Record<string, Cause>> = {
  FILE_JOB_CANCELED: CANCELED,
  FILE_READ_LEASE_CANCELED: CANCELED,
  FILE_JOB_READBACK_MISMATCH: { cause: 'saved_bytes_changed', label: 'Saved bytes changed' },
  FILE_REGISTRATION_OUTCOME_UNKNOWN: {
    cause: OUTCOME_UNKNOWN,
    label: 'Registration outcome could not be confirmed',
  },
  EACCES: ACCESS_DENIED,
  EPERM: ACCESS_DENIED,
  ENOENT: { cause: 'source_unavailable', label: 'Source unavailable' },
  EBUSY: { cause: 'file_in_use', label: 'File in use' },
  ENOSPC: { cause: 'storage_full', label: 'Storage full' },
  [NOT_A_FILE]: { cause: 'not_a_file', label: 'Not a regular file' },
  EIO: { cause: 'io_error', label: 'File read or write failed' },
  [BLOCKED_FILE]: { cause: 'import_failed', label: BLOCKED_FILE_TEXT },
};

/** For errors whose own message names an internal check; the path check even speaks of a purge. */
function plainWordingOf(error: unknown): Cause | undefined {
  const code = codeOf(error);
  if (code === 'FILE_JOB_IDENTITY_CHANGED' || code === 'FILE_READ_LEASE_LOST') return FILE_CHANGED;
  // With undefined, `causeOf` goes on to the table and `toImportError` keeps the error's own
  // wording.
  if (code !== 'QEL_CASE_PURGE_ARTIFACT_FAILED') return undefined;
  // One code covers two situations, so the reason in the details decides. A missing or unfamiliar
  // reason counts as an unverified location.
  const { reason } = readRecord(readRecord(error).details);
  return reason === 'artifact_identity_changed' ? FILE_CHANGED : LOCATION_UNVERIFIED;
}

function causeOf(error: unknown): Cause {
  if (codeOf(error) === 'ENOENT' && flagsOf(error).side === 'destination') {
    return { cause: 'destination_unwritable', label: 'Destination could not be written' };
  }
  // The plain wording goes first, then the table; a code found in neither ends as `import_failed`.
  return plainWordingOf(error) ?? CAUSES[codeOf(error)] ?? { cause: 'import_failed', label: 'Import failed' };
}

/**
 * `EBUSY` has no note, so "File in use. " is trimmed to "File in use."
 */
const sentenceOf = ({ label, note = '' }: Cause): string => `${label}. ${note}`.trim();

/** Says why a file couldn't be taken in. */
export const reasonOf = (error: unknown): string => sentenceOf(causeOf(error));

/** The error of an import that has registered nothing, without internal words or private paths. */
export function toImportError(error: unknown): unknown {
  const plain = plainWordingOf(error);
  // Node's system errors carry `syscall`, and their messages often contain full paths, so these
  // are replaced. Other errors pass through as the same object.
  if (!plain) return error instanceof Error && 'syscall' in error ? toSafeFailure(error) : error;
  // Keeps the code and the flags, so callers can still tell failures apart although the message is
  // new. The original error stays reachable as `cause`.
  return new QelError(codeOf(error), sentenceOf(plain), { ...flagsOf(error), cause: error });
}

/** Describes an import that ended at `file`, after it had registered `retainedCount` files. */
export function describeInterruption(
  error: unknown,
  file: SelectedFile,
  laterFiles: readonly SelectedFile[],
  retainedCount: number,
): Interruption {
  const { cause, label, note = '' } = causeOf(error);
  const isCanceled = cause === CANCELED.cause;
  const outcome = isCanceled ? 'canceled' : cause === OUTCOME_UNKNOWN ? 'unknown' : 'failed';
  // Only index 0, the interrupted file, gets the real outcome. This list is complete; the copy in
  // the warning is cut to `MAX_NAMED_FILES`.
  const notImported = [file, ...laterFiles].map(
    ({ originalName, selectionIndex }, index): NotImportedFile => ({
      originalName,
      selectionIndex,
      outcome: index ? 'not_attempted' : outcome,
    }),
  );
  // The interrupted file takes one of the eight places. With 10 later files, 7 are named and
  // `omittedCount` is 3, which also fits the warning's list of 1 + 7 files.
  const named = laterFiles.slice(0, MAX_NAMED_FILES - 1);
  const counts = { notAttemptedCount: laterFiles.length, omittedCount: laterFiles.length - named.length };
  const entryOf = ({ selectionIndex, originalName }: SelectedFile) => `#${selectionIndex} ${originalName}`;
  const more = counts.omittedCount ? `, and ${counts.omittedCount} more` : '';
  // An empty note and the `false` for no later files are filtered out before the sentences are
  // joined.
  const sentences = [
    isCanceled ? 'File import canceled.' : 'File import incomplete.',
    `${retainedCount} imported ${retainedCount === 1 ? 'file was' : 'files were'} retained.`,
    `${label}: ${entryOf(file)}.`,
    note,
    named.length > 0 && `Not attempted: ${named.map(entryOf).join(', ')}${more}.`,
  ];
  return {
    cause,
    reason: sentenceOf({ cause, label, note }),
    notImported,
    warning: mutationWarning(isCanceled ? 'canceled' : 'import_failed', sentences.filter(Boolean).join(' '), {
      cause,
      retainedCount,
      notAttemptedCount: counts.notAttemptedCount,
      notImported: notImported.slice(0, MAX_NAMED_FILES),
      omittedCount: counts.omittedCount,
    }),
    traceMeta: {
      cause,
      retainedCount,
      interruptedName: file.originalName,
      selectionIndex: file.selectionIndex,
      outcome,
      notAttemptedNames: named.map(({ originalName }) => originalName),
      notAttemptedIndexes: named.map(({ selectionIndex }) => selectionIndex),
      ...counts,
    },
  };
}
