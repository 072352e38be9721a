/*
 * Links each type of file job to the function that does it. The worker registers a handler for
 * each of the listed types, and passes what it receives to `doJob`, which looks up the function
 * and hands it the payload.
 */
import { checkArchiveCrcs, zipDirectory } from '../archives/create-archive.ts';
import { encryptDirectory } from '../archives/encrypt-archive.ts';
import { extractArchive } from '../archives/extract-archive.ts';
import { hashZipEntries } from '../archives/hash-zip-entries.ts';
import { verifyZippedFiles, zipFiles } from '../archives/pack-files.ts';
import { captureReceivedBytes } from '../capture/received-capture.ts';
import { copyFileAndHash, copyFilesAndHash } from './captured-copies.ts';
import { hashFile, hashFiles } from './hash-file.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import { copyDirectory, copyFiles } from './plain-copies.ts';
import type { JobWork, WorkerJob } from './worker-job.ts';
import type { JobStart } from './worker-messages.ts';

/**
 * The mapped type demands an entry for each job type, with matching payload and result: a type
 * added to `FileJobs` doesn't compile until it has one here.
 */
const JOB_KINDS: { readonly [Type in FileJobType]: JobWork<Type> } = {
  copyFileAndHash,
  copyFilesAndHash,
  copyFiles,
  copyDirectory,
  hashFile,
  hashFiles,
  hashZipEntries,
  captureReceivedBytes,
  zipDirectory,
  zipFiles,
  verifyZippedFiles,
  checkArchiveCrcs,
  encryptDirectory,
  extractArchive,
};

export const FILE_JOB_TYPES = Object.keys(JOB_KINDS) as FileJobType[];

export function doJob<Type extends FileJobType>(
  { type, payload }: JobStart<Type>,
  job: WorkerJob,
): Promise<FileJobs[Type]['result']> {
  // Typed by `Type`, so that payload and result stay those of the same job.
  const work: JobWork<Type> = JOB_KINDS[type];
  return work(payload, job);
}
