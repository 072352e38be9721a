/*
 * Saves bytes that are already in memory to a file and proves the result by hashing the file and
 * the bytes separately. The size and the path are checked first, then the folder, and only then is
 * the file created. Writing, flushing and closing all come before the read-back.
 */
import { createHash } from 'node:crypto';
import { closeSync, fsyncSync, writeFileSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import {
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import type { JobWork } from '../jobs/worker-job.ts';
import { createCandidate } from './create-candidate.ts';
import { hashOpened } from './hash-opened.ts';

/** The largest original that the page may send as bytes. */
export const MAX_RECEIVED_BYTES = 25 * 1024 * 1024;
const CHUNK_BYTES = 1024 * 1024;

/** Writes bytes from the page to a private file, and verifies them by reading them back. */
export const captureReceivedBytes: JobWork<'captureReceivedBytes'> = async ({ bytes, destPath }, job) => {
  if (bytes.length > MAX_RECEIVED_BYTES || !isAbsolute(destPath)) {
    throw new QelError(
      'FILE_JOB_RECEIVED_INVALID',
      'Received original bytes require a bounded main-owned private destination.',
    );
  }
  const folder = captureArtifactPathIdentity(dirname(destPath));
  if (!isExistingDirectoryIdentity(folder)) {
    throw new QelError('FILE_JOB_CAPTURE_UNAVAILABLE', 'Private capture directory is unavailable.');
  }
  const tracker = job.trackProgress(bytes.length);
  const file = createCandidate(destPath, destPath, job);
  try {
    // The folder could have been swapped while the file was being created; this stops the job
    // before any byte goes into it.
    assertArtifactPathIdentity(folder);
    for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
      job.throwIfCancelled();
      const chunk = bytes.subarray(start, start + CHUNK_BYTES);
      // Given a descriptor, `writeFileSync` goes on at the current position, so the chunks follow
      // one another instead of overwriting the first.
      writeFileSync(file, chunk);
      tracker.add(chunk.length);
    }
    fsyncSync(file);
  } finally {
    closeSync(file);
  }

  const { hash, sizeBytes, identity } = await hashOpened(destPath, job);
  // The second hash comes from memory, not from what the write loop handled, so a chunk that was
  // skipped or cut shows up here.
  if (hash !== createHash('sha256').update(bytes).digest('hex')) {
    throw new QelError(
      'FILE_JOB_READBACK_MISMATCH',
      'Received original failed its independent saved-byte check.',
    );
  }
  tracker.finish();
  return { destPath, hash, sizeBytes, preparedIdentity: identity };
};
