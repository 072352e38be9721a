/*
 * Runs hashing and copying as background jobs through `runFileJob`, and checks or reshapes what
 * comes back. The hashing calls turn a malformed answer into `FILE_JOB_INVALID_RESULT`, so it
 * never reaches the caller as a result. The plain copies look for their sources before they start
 * a job, and report a missing one as a count, as false or, on request, as an error.
 * `copyFileIfExistsAsync` builds on `copyJobsWithFallback` and reads its outcome from the copied
 * count.
 */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { withHidden } from '../../hidden.ts';
import type { PublishedIdentity } from '../capture/captures.ts';
import { runFileJob } from './file-jobs.ts';
import type { CopiedFile, CopyRequest, FileJobOptions, FileJobResult, FileJobs } from './job-types.ts';

/** SQLite deletes these files whenever the last connection closes, also during a copy. */
const DATABASE_COMPANION = /^qel\.sqlite-(wal|shm)$/i;

/**
 * Job settings and payload fields arrive in one object. The function takes the payload fields out
 * by name, and the rest goes to the job as its options.
 */
type SingleCopyOptions = FileJobOptions &
  Omit<FileJobs['copyFileAndHash']['payload'], 'srcPath' | 'destPath'>;

type ManyCopiesOptions = FileJobOptions & Omit<FileJobs['copyFilesAndHash']['payload'], 'files'>;

const invalidResult = (message: string) => new QelError('FILE_JOB_INVALID_RESULT', message);

export async function hashFileWithWorker(filePath: string, options?: FileJobOptions): Promise<string> {
  const hash = normalizeSha256((await runFileJob('hashFile', { filePath }, options)).hash);
  if (!hash) throw invalidResult('The background hash check returned no valid SHA-256.');
  return hash;
}

/** A verified copy. `publishedIdentity` is a hidden member of the result. */
export async function copyFileAndHashWithWorker(
  srcPath: string,
  destPath: string,
  { overwrite = false, destinationReservation, ...options }: SingleCopyOptions = {},
): Promise<CopiedFile & { readonly publishedIdentity: PublishedIdentity | undefined }> {
  const payload = { srcPath, destPath, overwrite, destinationReservation };
  const copy = await runFileJob('copyFileAndHash', payload, options);
  const hash = normalizeSha256(copy.hash);
  const { sizeBytes } = copy;
  // The safe-integer test refuses NaN, fractions and sizes above 2^53 - 1. A size of 0 passes,
  // since an empty file is a valid copy.
  if (!hash || !Number.isSafeInteger(sizeBytes) || sizeBytes < 0) {
    throw invalidResult('The background copy returned an invalid verification result.');
  }
  // Stays undefined if the job lists no published file; the copy still counts as successful.
  const publishedIdentity = copy.publishedFiles[0]?.publishedIdentity;
  return withHidden({ hash, sizeBytes, destPath: copy.destPath }, { publishedIdentity });
}

/** Verified copies of all files, or of none. */
export async function copyFilesAndHashWithWorker(
  files: readonly CopyRequest[],
  { callerReadsBack, ...options }: ManyCopiesOptions = {},
): Promise<FileJobResult<'copyFilesAndHash'>> {
  // `resetTimeoutOnProgress` comes after the spread, so a caller's options can't switch it off.
  const copies = await runFileJob(
    'copyFilesAndHash',
    { files, callerReadsBack },
    { ...options, resetTimeoutOnProgress: true },
  );
  // Compares counts only; the single results are passed on without a check of their hashes or
  // sizes.
  if (copies.results.length !== files.length) {
    throw invalidResult('Batch copy/hash returned an incomplete result set.');
  }
  return copies;
}

/** Unverified copies, for callers that check their own inventory. Skips missing sources unless all are required. */
export async function copyJobsWithFallback(
  copyJobs: readonly CopyRequest[],
  { requireAllSources, ...options }: FileJobOptions & { readonly requireAllSources?: boolean } = {},
): Promise<FileJobs['copyFiles']['result']> {
  // A request with an empty path is dropped here and doesn't count as missing. Of five requests,
  // one without a destination and one whose source is gone, four are named, three are copied and
  // `missing` is 1.
  const named = copyJobs.filter(({ srcPath, destPath }) => srcPath && destPath);
  const files = named.filter(({ srcPath }) => existsSync(srcPath));
  const missing = named.length - files.length;
  if (requireAllSources && missing) {
    const subject = missing === 1 ? 'file is' : 'files are';
    throw new Error(`File copy cannot continue because ${missing} required source ${subject} missing.`);
  }
  // With nothing left to copy, no job is started and the zero counts are returned directly.
  return files.length ? runFileJob('copyFiles', { files }, options) : { copiedCount: 0, totalBytes: 0 };
}

/** An unverified copy of a folder. Returns false when the source is missing. */
export async function copyDirAsync(
  srcDir: string,
  destDir: string,
  options?: FileJobOptions,
): Promise<boolean> {
  if (!existsSync(srcDir)) return false;
  await runFileJob('copyDirectory', { srcDir, destDir }, options);
  return true;
}

/** An unverified copy. Returns false when the source is missing, or when a failure may be ignored. */
export async function copyFileIfExistsAsync(
  srcPath: string,
  destPath: string,
  {
    overwrite = false,
    ignoreErrors = false,
    ...options
  }: FileJobOptions & { readonly overwrite?: boolean; readonly ignoreErrors?: boolean } = {},
): Promise<boolean> {
  try {
    const { copiedCount } = await copyJobsWithFallback([{ srcPath, destPath, overwrite }], options);
    return copiedCount > 0;
  } catch (error) {
    // A companion file can vanish between the existence check and the copy, so its failure counts
    // as a missing source even without `ignoreErrors`. One matching path is enough, be it source
    // or destination.
    if (ignoreErrors || [srcPath, destPath].some((path) => DATABASE_COMPANION.test(basename(path))))
      return false;
    throw error;
  }
}
