import { closeSync, fstatSync, fsyncSync, lstatSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { candidatePathFor, ensureDirectory } from '../capture/candidates.ts';
import { createCandidate } from '../capture/create-candidate.ts';
import { type FileStamp, identityChanged, stampOf } from '../capture/file-identity.ts';
import { flushFolder } from '../durable-json.ts';
import { atDestination } from '../jobs/failure-side.ts';
import { listTree } from '../jobs/list-tree.ts';
import type { JobWork, ProgressTracker, WorkerJob } from '../jobs/worker-job.ts';
import { renamePathSync } from '../rename-remove.ts';
import { ARCHIVE_LIMITS } from './archive-limits.ts';
import { judgeEntries, type Packable } from './judge-entries.ts';
import { packFolder } from './pack-folder.ts';
import { readArchiveDirectory } from './read-directory.ts';
import { readEntry } from './read-entry.ts';
import { commandRunner } from './run-command.ts';

/** A file or folder to pack, with its current stamp. */
interface SourceEntry extends Packable {
  readonly stamp: FileStamp | null;
}

/** The size of a central directory record, without the entry's name. */
const RECORD_BYTES = 70;
const GROWTH_CHECK_MS = 1000;

/** Packs a folder under a hidden name, verifies the archive by reading it back, then gives it the final name. */
export const zipDirectory: JobWork<'zipDirectory'> = async (payload, job) => {
  const { destZipPath, compressionPolicy } = payload;
  const [sourceDir, destPath] = [resolve(payload.sourceDir), resolve(destZipPath)];
  const source = listSource(sourceDir, job);
  const tracker = job.trackProgress(measure(source));

  atDestination(destPath, () => ensureDirectory(dirname(destPath)));
  const archivePath = candidatePathFor(destPath, job.captureId, 0);
  const file = createCandidate(archivePath, destPath, job);
  let archiveMethod: Awaited<ReturnType<typeof packFolder>>;
  try {
    const packing = { sourceDir, archivePath, file, isStored: compressionPolicy === 'mixed-media' };
    archiveMethod = await whileGrowing(file, tracker, packFolder(packing, commandRunner(job.signal)));
    if (!isDeepStrictEqual(listSource(sourceDir, job), source)) {
      throw identityChanged('The source folder changed while it was archived.');
    }
    await readBack(file, source, job, tracker);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  atDestination(destPath, () => renamePathSync(archivePath, destPath));
  flushFolder(dirname(destPath));
  tracker.finish();
  return { destZipPath, archiveMethod };
};

function listSource(sourceDir: string, job: WorkerJob): SourceEntry[] {
  const { folders, files } = listTree(sourceDir, {}, job);
  const nameOf = (path: string) => path.replaceAll(sep, '/');
  return [
    ...folders.map((path) => ({
      name: nameOf(path),
      isFolder: true,
      size: 0,
      compressedSize: 0,
      stamp: null,
    })),
    ...files.map((path) => {
      const stamp = stampOf(lstatSync(join(sourceDir, path), { bigint: true }));
      const size = Number(stamp.size);
      return { name: nameOf(path), isFolder: false, size, compressedSize: size, stamp };
    }),
  ];
}

/** Returns the number of bytes to pack. Refuses a folder whose archive could not be unpacked again. */
function measure(source: readonly SourceEntry[]): number {
  if (!source.length) throw new Error('No files or folders were available to archive.');
  const { entries, expandedBytes } = judgeEntries(source);
  const renamed = entries.find(({ name, path }) => name !== path);
  if (renamed) throw new Error(`An archive cannot keep the name of this file: ${renamed.name}`);
  const directoryBytes = source.reduce(
    (total, { name }) => total + RECORD_BYTES + Buffer.byteLength(name),
    0,
  );
  if (directoryBytes > ARCHIVE_LIMITS.directoryBytes) {
    throw new QelError('FILE_JOB_ARCHIVE_TOO_LARGE', 'The folder holds more files than an archive can take.');
  }
  return expandedBytes;
}

/** Reports progress only while the archive grows, so that a stalled packer runs into the job's time limit. */
async function whileGrowing<Result>(
  file: number,
  tracker: ProgressTracker,
  packing: Promise<Result>,
): Promise<Result> {
  let last = 0;
  const clock = setInterval(() => {
    const { size } = fstatSync(file);
    if (size !== last) tracker.add(Math.max(0, size - last));
    last = size;
  }, GROWTH_CHECK_MS);
  return packing.finally(() => clearInterval(clock));
}

/** Verifies the archive with the same reader that will unpack it. */
async function readBack(
  file: number,
  source: readonly SourceEntry[],
  job: WorkerJob,
  tracker: ProgressTracker,
): Promise<void> {
  const { entries } = judgeEntries(readArchiveDirectory(file));
  const sizes = new Map(entries.map(({ path, isFolder, size }) => [path, isFolder ? null : size]));
  const isWhole =
    sizes.size === source.length &&
    source.every(({ name, isFolder, size }) => sizes.get(name) === (isFolder ? null : size));
  if (!isWhole) {
    throw new QelError(
      'FILE_JOB_ARCHIVE_INVALID',
      'Archive verification failed. It does not hold the whole folder.',
    );
  }
  let verified = 0;
  for (const entry of entries) {
    job.throwIfCancelled();
    await readEntry(file, entry, (chunk) => {
      job.throwIfCancelled();
      verified += chunk.length;
      tracker.verify(verified);
    });
  }
}
