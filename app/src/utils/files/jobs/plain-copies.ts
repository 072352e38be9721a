/*
 * Copies a list of files or a whole folder, and reports progress by bytes. A folder is first
 * listed, then its folders are made, then its files are linked where allowed; the rest goes
 * through the same path as a plain list. That path measures all sources, then opens, fills and
 * hands over one descriptor per file for flushing. Failures are tagged with the side, source or
 * destination, on which they arose.
 */
import {
  closeSync,
  constants,
  fstatSync,
  ftruncateSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { assertArtifactPathIdentity, captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { ensureDirectory } from '../capture/candidates.ts';
import { type ReadWatch, readToEnd } from '../capture/read-to-end.ts';
import { flushFolder } from '../durable-json.ts';
import { removeFileSync } from '../rename-remove.ts';
import { bytesOf, type MeasuredCopy, measureCopies, progressOf, writeFlushed } from './copy-list.ts';
import { atDestination, atEitherEnd, recordFailureSide } from './failure-side.ts';
import type { CopyRequest, FileJobs } from './job-types.ts';
import { invalidSource, listTree } from './list-tree.ts';
import type { JobWork, WorkerJob } from './worker-job.ts';

/** Copies without hashing; the caller verifies the result. After a failure, the files already complete remain. */
export const copyFiles: JobWork<'copyFiles'> = ({ files }, job) => copyAll(files, job);

export const copyDirectory: JobWork<'copyDirectory'> = async (payload, job) => {
  const [srcDir, destDir] = [resolve(payload.srcDir), resolve(payload.destDir)];
  if (!lstatSync(srcDir).isDirectory()) throw invalidSource('The copy source is not a directory.');
  // Taken before the walk and asserted after it, so that the check spans the whole listing and
  // comes before anything is written.
  const source = captureArtifactPathIdentity(srcDir);
  const { folders, files } = listTree(srcDir, payload, job);
  assertArtifactPathIdentity(source);

  // The empty string stands for the destination folder itself, which must exist even when the
  // source is empty.
  for (const folder of ['', ...folders]) {
    const path = join(destDir, folder);
    atDestination(path, () => ensureDirectory(path));
  }
  const copies = files.map((file) => ({ srcPath: join(srcDir, file), destPath: join(destDir, file) }));
  // The filter does the linking as it goes. With two of three files linked, one is left to copy:
  // totalBytes covers that one, while copiedCount below is still 3.
  const left = payload.mayLink ? copies.filter((copy) => !isLinked(copy, job)) : copies;
  const copied = await copyAll(left, job);
  // Comes after the copies, so that the flush covers the entries of the new files.
  for (const folder of ['', ...folders]) flushFolder(join(destDir, folder));
  return { ...copied, copiedCount: copies.length, directoryCount: folders.length, destDir };
};

/** False when the volume can't link, or when the link fails for a reason that copying will report. */
function isLinked({ srcPath, destPath }: CopyRequest, { throwIfCancelled }: WorkerJob): boolean {
  throwIfCancelled();
  try {
    linkSync(srcPath, destPath);
    return true;
  } catch {
    return false;
  }
}

async function copyAll(
  files: readonly CopyRequest[],
  job: WorkerJob,
): Promise<FileJobs['copyFiles']['result']> {
  // Measures every source before the first destination is touched: a missing one fails the job
  // with nothing written, and the percentages have their total from the start.
  const copies = measureCopies(files);
  const [copiedCount, totalBytes] = [copies.length, bytesOf(copies)];
  const tracker = job.trackProgress(totalBytes);
  await writeFlushed(copies, (copy) => {
    const onChunk = (bytes: number) => tracker.add(bytes, progressOf(copy, copiedCount));
    return copyOne(copy, { throwIfCancelled: job.throwIfCancelled, onChunk });
  });
  tracker.finish({ fileIndex: copiedCount, fileCount: copiedCount });
  return { copiedCount, totalBytes };
}

/** Returns the copy's descriptor, still open so that the caller can flush it. */
async function copyOne(copy: MeasuredCopy, watch: ReadWatch): Promise<number> {
  const { srcPath, destPath, size, overwrite } = copy;
  watch.throwIfCancelled();
  atDestination(destPath, () => mkdirSync(dirname(destPath), { recursive: true }));
  const from = atEitherEnd(copy, () => openSync(srcPath, 'r'));
  try {
    // Overwriting opens without O_TRUNC, because truncating on open would empty the source before
    // emptyForCopy could compare the two. 'wx' fails if the file exists, so past that open the
    // file is one that this call created.
    const flags = overwrite ? constants.O_WRONLY | constants.O_CREAT : 'wx';
    const to = atEitherEnd(copy, () => openSync(destPath, flags));
    try {
      if (overwrite) emptyForCopy(from, to);
      await readToEnd(from, size, watch, to);
      return to;
    } catch (error) {
      closeSync(to);
      // An overwritten destination stays, since it may have existed before or even be the source
      // under another name.
      if (!overwrite) removeFileSync(destPath);
      throw recordFailureSide(error, copy);
    }
  } finally {
    closeSync(from);
  }
}

/** Truncates the destination, unless it is the source itself under another name. */
function emptyForCopy(from: number, to: number): void {
  // As bigint, because inode numbers above 2^53 lose digits as plain numbers, and two different
  // files could then look the same.
  const [source, destination] = [fstatSync(from, { bigint: true }), fstatSync(to, { bigint: true })];
  if (source.dev === destination.dev && source.ino === destination.ino) {
    throw new QelError('FILE_JOB_SOURCE_DESTINATION', 'The destination cannot replace the source.');
  }
  ftruncateSync(to);
}
