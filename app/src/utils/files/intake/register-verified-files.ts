import { isAbsolute } from 'node:path';
import { types } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { isSha256 } from '../../../shared/values/hash.ts';
import { throwIfAborted } from '../cancellation.ts';
import type { PublishedCapture } from '../capture/captures.ts';
import { assertFileIdentity, type FileIdentityRecord } from '../capture/file-identity.ts';
import { markFailure } from '../failure-flags.ts';
import {
  type Authorization,
  assertFileJobAuthority,
  getFileJobAuthority,
  revalidateFileJobAuthority,
} from '../file-job-authority.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import { acquireFileReadLease } from '../read-lease.ts';

const MAX_FILES = 2048;

/** A stored file and the baseline that is about to be registered for it. */
export interface VerifiedFile {
  readonly path: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  /** The file's identity at its readback. If that is unchanged, the file isn't hashed again. */
  readonly readbackIdentity?: FileIdentityRecord;
}

interface Registration<Result> {
  readonly files: readonly VerifiedFile[];
  /** One synchronous database transaction. It gets the request's authorization, or null for the host's own work. */
  readonly register: (authorization: Authorization | null) => Result;
  readonly signal?: AbortSignal | undefined;
  /** The caller's own checks, which may wait. */
  readonly revalidate?: () => Promise<unknown>;
}

/** A file that has just been published, as `registerVerifiedFiles` takes it. */
export const verifiedFile = ({
  destPath,
  hash,
  sizeBytes,
  publishedIdentity,
  unstableFileIds,
}: PublishedCapture): VerifiedFile => ({
  path: destPath,
  sha256: hash,
  sizeBytes,
  ...(!unstableFileIds && {
    readbackIdentity: {
      identity: publishedIdentity,
      stamp: publishedIdentity.contentStamp,
      allowHardLinks: false,
    },
  }),
});

/**
 * The only way for a file's hash into the case database. Verifies each file, then runs `register` with no `await`
 * between the last check and the commit. Returns what `register` returns.
 */
export async function registerVerifiedFiles<Result>({
  files,
  register,
  signal,
  revalidate,
}: Registration<Result>): Promise<Result> {
  if (types.isAsyncFunction(register)) {
    throw new TypeError('Verified registration requires a synchronous database transaction.');
  }
  if (!files.length || files.length > MAX_FILES) {
    throw new TypeError('Verified registration requires a bounded file list.');
  }
  if (!files.every(hasBaseline)) {
    throw new TypeError('Verified registration requires a recorded baseline and byte count for each file.');
  }
  const assertNotCanceled = () => throwIfAborted(signal, 'File registration was canceled.');
  const authority = getFileJobAuthority();
  assertNotCanceled();
  assertFileJobAuthority(authority);
  const lease = await acquireFileReadLease(
    files.map(({ path }) => path),
    signal && { signal },
  );
  try {
    for (const file of files) {
      assertNotCanceled();
      lease.assertHeld(file.path);
      if (!(await isAsRecorded(file, signal))) throw mismatch();
    }
    await revalidateFileJobAuthority(authority);
    await revalidate?.();
    const authorization = assertFileJobAuthority(authority);
    assertNotCanceled();
    lease.assertHeld();
    return asCommitted(register(authorization));
  } finally {
    lease.release();
  }
}

const hasBaseline = ({ path, sha256, sizeBytes, readbackIdentity }: VerifiedFile): boolean =>
  isAbsolute(path) &&
  isSha256(String(sha256).toLowerCase()) &&
  Number.isSafeInteger(sizeBytes) &&
  sizeBytes >= 0 &&
  (!readbackIdentity || (readbackIdentity.identity.exists && readbackIdentity.stamp !== null));

async function isAsRecorded(file: VerifiedFile, signal: AbortSignal | undefined): Promise<boolean> {
  const { path, sha256, sizeBytes, readbackIdentity } = file;
  if (!readbackIdentity) {
    const found = await runFileJob('hashFile', { filePath: path }, { broadcast: false, signal });
    return found.hash === sha256.toLowerCase() && found.sizeBytes === sizeBytes;
  }
  try {
    assertFileIdentity(readbackIdentity, path);
  } catch (error) {
    throw mismatch(error);
  }
  return readbackIdentity.stamp?.size === String(sizeBytes);
}

const mismatch = (cause?: unknown) =>
  new QelError(
    'FILE_JOB_READBACK_MISMATCH',
    'The stored file no longer matches its verified baseline. Registration was stopped.',
    { cause },
  );

/** If `register` returned a promise, the transaction may or may not have committed. */
function asCommitted<Result>(result: Result): Result {
  if (!(result instanceof Promise)) return result;
  result.catch(() => {});
  throw markFailure(
    new QelError('FILE_REGISTRATION_OUTCOME_UNKNOWN', 'File registration returned an asynchronous result.'),
    { registrationOutcomeUnknown: true },
  );
}
