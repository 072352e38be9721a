import { closeSync, fsync, statSync } from 'node:fs';
import { promisify } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';
import { atEitherEnd } from './failure-side.ts';
import type { CopyRequest } from './job-types.ts';
import type { FileProgress } from './worker-job.ts';

/** A copy request with its size, read before any copying begins. */
export interface MeasuredCopy extends CopyRequest {
  readonly index: number;
  readonly size: number;
}

const MAX_FILES_AT_ONCE = 128;
const MAX_BYTES_AT_ONCE = 16 * 1024 * 1024;

const flush = promisify(fsync);

export function measureCopies<Request extends CopyRequest>(
  files: readonly Request[],
): (Request & MeasuredCopy)[] {
  return files.map((file, index) => {
    if (!file.srcPath.trim() || !file.destPath.trim()) {
      throw new QelError('FILE_JOB_INVALID_REQUEST', 'Every copy requires a source and destination.');
    }
    return { ...file, index, size: atEitherEnd({ ...file, index }, () => statSync(file.srcPath)).size };
  });
}

export const bytesOf = (copies: readonly MeasuredCopy[]): number =>
  copies.reduce((total, { size }) => total + size, 0);

/** Groups small files so that they are flushed together; a large file is a batch of its own. */
export function* inBatches<File extends { readonly size: number }>(
  files: readonly File[],
): Generator<File[]> {
  let batch: File[] = [];
  let bytes = 0;
  for (const file of files) {
    if (batch.length === MAX_FILES_AT_ONCE || (batch.length && bytes + file.size > MAX_BYTES_AT_ONCE)) {
      yield batch;
      [batch, bytes] = [[], 0];
    }
    batch.push(file);
    bytes += file.size;
  }
  if (batch.length) yield batch;
}

/** Writes files in order and flushes each batch together. `write` returns the file's open descriptor. */
export async function writeFlushed<File extends { readonly size: number }>(
  files: readonly File[],
  write: (file: File) => Promise<number>,
): Promise<void> {
  for (const batch of inBatches(files)) {
    const written: number[] = [];
    try {
      for (const file of batch) written.push(await write(file));
      await allEnded(written.map((file) => flush(file)));
    } finally {
      for (const file of written) closeSync(file);
    }
  }
}

/** The progress fields for one file of many. */
export const progressOf = (
  { index, destPath }: Pick<MeasuredCopy, 'index' | 'destPath'>,
  fileCount: number,
): FileProgress => ({
  fileIndex: index + 1,
  fileCount,
  currentPath: destPath,
});
