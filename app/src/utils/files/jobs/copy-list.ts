import { statSync } from 'node:fs';
import { QelError } from '../../../shared/errors.ts';
import { atEitherEnd } from './failure-side.ts';
import type { CopyRequest } from './job-types.ts';
import type { FileProgress } from './worker-job.ts';

/** A requested copy, measured before the first byte of any is moved. */
export interface MeasuredCopy extends CopyRequest {
  readonly index: number;
  readonly size: number;
}

const MAX_FILES_AT_ONCE = 128;
const MAX_BYTES_AT_ONCE = 16 * 1024 * 1024;

export function measureCopies<Request extends CopyRequest>(
  files: readonly Request[],
): (Request & MeasuredCopy)[] {
  return files.map((file, index) => {
    if (!file.srcPath.trim() || !file.destPath.trim()) {
      throw new QelError('FILE_JOB_INVALID_REQUEST', 'Every copy requires a source and destination.');
    }
    return { ...file, index, size: atEitherEnd(file, () => statSync(file.srcPath)).size };
  });
}

export const bytesOf = (copies: readonly MeasuredCopy[]): number =>
  copies.reduce((total, { size }) => total + size, 0);

/** Small files together, since they are flushed at once; a large one by itself. */
export function* inBatches<Copy extends MeasuredCopy>(copies: readonly Copy[]): Generator<Copy[]> {
  let batch: Copy[] = [];
  let bytes = 0;
  for (const copy of copies) {
    if (batch.length === MAX_FILES_AT_ONCE || (batch.length && bytes + copy.size > MAX_BYTES_AT_ONCE)) {
      yield batch;
      [batch, bytes] = [[], 0];
    }
    batch.push(copy);
    bytes += copy.size;
  }
  if (batch.length) yield batch;
}

/** What reports say about one of many files. */
export const progressOf = (
  { index, destPath }: Pick<MeasuredCopy, 'index' | 'destPath'>,
  fileCount: number,
): FileProgress => ({
  fileIndex: index + 1,
  fileCount,
  currentPath: destPath,
});
