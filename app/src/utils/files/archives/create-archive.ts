/*
 * Packs a folder into a ZIP file and proves the result before it takes the final name. The source
 * is listed with a stamp for each file and measured against the archive limits. It is then packed
 * into a candidate file, listed again and compared, and the candidate's directory is read back
 * with the code that unpacks archives. The CRC check may be left to the caller, who can run it as
 * the separate job `checkArchiveCrcs`. Until the final rename, an older archive at the destination
 * stays as it is.
 */
import { closeSync, lstatSync, openSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';
import { candidatePathFor, ensureDirectory } from '../capture/candidates.ts';
import { createCandidate } from '../capture/create-candidate.ts';
import { type FileStamp, identityChanged, stampOf } from '../capture/file-identity.ts';
import { type ReadWatch, readToEnd } from '../capture/read-to-end.ts';
import { flushFolder } from '../durable-json.ts';
import { atDestination } from '../jobs/failure-side.ts';
import { listTree } from '../jobs/list-tree.ts';
import type { JobWork, ProgressTracker, WorkerJob } from '../jobs/worker-job.ts';
import { renamePathSync } from '../rename-remove.ts';
import { ARCHIVE_LIMITS } from './archive-limits.ts';
import { type BackgroundFlush, createBackgroundFlush } from './background-flush.ts';
import { chooseEncoder, storing } from './entry-encoders.ts';
import { judgeEntries, type Packable } from './judge-entries.ts';
import { type ArchiveEntry, readArchiveDirectory } from './read-directory.ts';
import { readEntry } from './read-entry.ts';
import { createZipWriter, type TakeChunk } from './zip-writer.ts';

/** A file or folder to pack, with its current stamp. */
interface SourceEntry extends Packable {
  /**
   * Null for a folder, whose own times are therefore not compared. A file that was added or
   * removed shows in the list itself.
   */
  readonly stamp: FileStamp | null;
}

/** The largest central directory record, without the entry's name. */
const RECORD_BYTES = 75;

const sourceChanged = () => identityChanged('The source folder changed while it was archived.');

/** Packs a folder under a hidden name, verifies the archive by reading it back, then gives it the final name. */
export const zipDirectory: JobWork<'zipDirectory'> = async (payload, job) => {
  const { destZipPath, compressionPolicy, callerChecksCrcs } = payload;
  const [sourceDir, destPath] = [resolve(payload.sourceDir), resolve(destZipPath)];
  const source = listSource(sourceDir, job);
  // Measures before anything is created, so a folder that can't be archived leaves the destination
  // untouched.
  const tracker = job.trackProgress(measureEntries(source));

  atDestination(destPath, () => ensureDirectory(dirname(destPath)));
  const archivePath = candidatePathFor(destPath, job.captureId, 0);
  const file = createCandidate(archivePath, destPath, job);
  const isStored = compressionPolicy === 'mixed-media';
  const flush = createBackgroundFlush(file);
  try {
    await pack(file, { sourceDir, source, isStored }, job, tracker, flush);
    // Finds what the packing can't notice: a file added or removed, or one changed after it was
    // read. The lists are compared with their order and stamps.
    if (!isDeepStrictEqual(listSource(sourceDir, job), source)) throw sourceChanged();
    const entries = readBackDirectory(file, source);
    // The flush and the check of the content run side by side, as both take long on a large
    // archive. With `callerChecksCrcs` the second item is just `false`.
    await allEnded([flush.finish(), !callerChecksCrcs && checkCrcs(file, entries, job, tracker)]);
  } finally {
    // A flush still under way needs the open descriptor: once closed, its number could belong to
    // another file. `settle` doesn't reject, so an error from above gets through unchanged.
    await flush.settle();
    closeSync(file);
  }
  // Comes after the flush and the close. Renamed earlier, the archive could stand under its final
  // name with content that a power failure would lose, and Windows may refuse to rename an open
  // file.
  atDestination(destPath, () => renamePathSync(archivePath, destPath));
  // The new name is an entry of the folder, which the flush of the file itself doesn't cover.
  flushFolder(dirname(destPath));
  tracker.finish();
  return { destZipPath, archiveMethod: isStored ? 'qel-zip-store' : 'qel-zip' };
};

/** The read-back of `zipDirectory` as a job of its own, so that it can run beside other checks of the archive. */
export const checkArchiveCrcs: JobWork<'checkArchiveCrcs'> = ({ zipPath }, job) =>
  withOpenFile(zipPath, async (file) => {
    const { entries, expandedBytes } = judgeEntries(readArchiveDirectory(file));
    const tracker = job.trackProgress(expandedBytes);
    await checkCrcs(file, entries, job, tracker);
    tracker.finish();
    return { entryCount: entries.length };
  });

/**
 * Lists folders before files, with `/` as the separator that ZIP names use. Both calls in
 * `zipDirectory` must give the same order for an unchanged folder, since the lists are compared as
 * they stand. The packed size isn't known yet, so `compressedSize` repeats the size, a ratio of 1
 * that can't trip the compression limit.
 */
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

/** Returns the number of bytes to pack. Refuses entries whose archive could not be unpacked again. */
export function measureEntries(source: readonly Packable[]): number {
  if (!source.length) throw new Error('No files or folders were available to archive.');
  const { entries, expandedBytes } = judgeEntries(source);
  // `path` is where the entry would come out when unpacked. If it differs from the name, the file
  // would return under another one, as with `a\b` on Linux, so the whole folder is refused.
  const renamed = entries.find(({ name, path }) => name !== path);
  if (renamed) throw new Error(`An archive cannot keep the name of this file: ${renamed.name}`);
  // Adds up the directory before it is written: `a.txt` counts 75 + 5 = 80 bytes. Names count in
  // bytes, not characters, so an `Ä` adds two in UTF-8.
  const directoryBytes = source.reduce(
    (total, { name }) => total + RECORD_BYTES + Buffer.byteLength(name),
    0,
  );
  if (directoryBytes > ARCHIVE_LIMITS.directoryBytes) {
    throw new QelError('FILE_JOB_ARCHIVE_TOO_LARGE', 'The folder holds more files than an archive can take.');
  }
  return expandedBytes;
}

async function pack(
  archive: number,
  { sourceDir, source, isStored }: { sourceDir: string; source: readonly SourceEntry[]; isStored: boolean },
  { throwIfCancelled }: WorkerJob,
  tracker: ProgressTracker,
  flush: BackgroundFlush,
): Promise<void> {
  const writer = createZipWriter(archive);
  for (const { name, isFolder, size } of source) {
    throwIfCancelled();
    const path = join(sourceDir, name);
    const modified = lstatSync(path).mtime;
    if (isFolder) {
      writer.addFolder({ name, modified });
      continue;
    }
    // Kept outside `read`, because the writer may call that more than once for a file. If 100
    // bytes were read in chunks of 40 and 60, a second pass reaches 40 and then 100, and adds 0
    // both times.
    let reportedBytes = 0;
    function read(take: TakeChunk): Promise<void> {
      let readBytes = 0;
      function onChunk(bytes: number): void {
        readBytes += bytes;
        flush.add(bytes);
        // A file that is read a second time counts once.
        tracker.add(Math.max(0, readBytes - reportedBytes));
        reportedBytes = Math.max(reportedBytes, readBytes);
      }
      return readSourceFile(path, size, { throwIfCancelled, onChunk }, take);
    }
    // The choice looks into the file through a descriptor of its own, which is closed before
    // `read` opens the file again. Mixed media skips this and is stored as it is.
    const encoder = isStored ? storing : await withOpenFile(path, (file) => chooseEncoder(file, size));
    await writer.addFile({ name, modified, size, read }, encoder);
  }
  writer.finish();
}

/** Passes a file's bytes to `take`. Throws if the file no longer has the size that it was listed with. */
export const readSourceFile = (path: string, size: number, watch: ReadWatch, take: TakeChunk) =>
  withOpenFile(path, async (file) => {
    if ((await readToEnd(file, size, watch, undefined, take)) !== size) throw sourceChanged();
  });

export async function withOpenFile<Result>(
  path: string,
  use: (file: number) => Result | Promise<Result>,
): Promise<Result> {
  const file = openSync(path, 'r');
  try {
    // The `await` matters: without it, `finally` would close the file while an asynchronous `use`
    // still reads from it.
    return await use(file);
  } finally {
    closeSync(file);
  }
}

/** Lists the archive with the same reader that will unpack it. Throws unless it holds the whole source. */
function readBackDirectory(file: number, source: readonly SourceEntry[]): readonly ArchiveEntry[] {
  const { entries } = judgeEntries(readArchiveDirectory(file));
  // Folders map to null, so an empty file, with size 0, can't pass for a folder. A name that is
  // missing from the archive gives `undefined`, which equals neither. The equal counts rule out
  // additional entries.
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
  return entries;
}

async function checkCrcs(
  file: number,
  entries: readonly ArchiveEntry[],
  job: WorkerJob,
  tracker: ProgressTracker,
): Promise<void> {
  let verified = 0;
  for (const entry of entries) {
    job.throwIfCancelled();
    // The content is read through and dropped; the callback just counts it. It also looks for a
    // cancel at each chunk, or a huge entry would have to be read to its end first.
    await readEntry(file, entry, (chunk) => {
      job.throwIfCancelled();
      verified += chunk.length;
      // Passes the running total over all entries so far, unlike `tracker.add`, which takes an
      // increase.
      tracker.verify(verified);
    });
  }
}
