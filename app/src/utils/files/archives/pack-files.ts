/** An archive made of files from many places, proven file by file. Nothing is copied before it is packed. */
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import type { StoppingFile } from '../../../shared/backup/readiness.ts';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { type FileIdentities, recentIdentities } from '../capture/file-identity.ts';
import { hashKnown, hashOpened } from '../capture/hash-opened.ts';
import { flagsOf, markFailure } from '../failure-flags.ts';
import type { FileToPack, PackedFile, PackingList } from '../jobs/job-types.ts';
import type { JobWork, ProgressTracker, WorkerJob } from '../jobs/worker-job.ts';
import { isNameTaken } from '../set-aside.ts';
import { findVacated } from '../vacated-names.ts';
import { type BackgroundFlush, createBackgroundFlush } from './background-flush.ts';
import { measureEntries, withOpenFile } from './create-archive.ts';
import { storing } from './entry-encoders.ts';
import { judgeEntries } from './judge-entries.ts';
import { type ArchiveEntry, readArchiveDirectory } from './read-directory.ts';
import { readEntry } from './read-entry.ts';
import { createZipWriter, type TakeChunk, type ZipWriter } from './zip-writer.ts';

/**
 * What the steps of one `zipFiles` run share. Only `failedCount` is reassigned: once it is above
 * 0, nothing more is packed and the remaining originals are merely read.
 */
interface Packing {
  readonly writer: ZipWriter;
  readonly job: WorkerJob;
  readonly tracker: ProgressTracker;
  readonly flush: BackgroundFlush;
  readonly identities: () => FileIdentities;
  readonly vacated: string;
  /** How many originals have failed so far. */
  failedCount: number;
}

const parseFile = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'));

/**
 * Packs folders first, then files, then the metadata, which lists the hashes of the files before
 * it. If any original fails, the archive stays unfinished, no inventory is written and the result
 * is zeros; the failures are then in the file at `stoppingPath`.
 */
export const zipFiles: JobWork<'zipFiles'> = async (
  { listPath, archivePath, inventoryPath, stoppingPath },
  job,
) => {
  const { folders, files: listed, stopping, vacated, metadata } = parseFile(listPath) as PackingList;
  // There will be no archive then, and the originals are read only to name all that have changed.
  const files = stopping.length ? listed.filter(({ original }) => original) : listed;
  const fileEntry = (name: string, size: number) => ({ name, isFolder: false, size, compressedSize: size });
  // The metadata counts as 0 bytes because its text needs hashes that don't exist yet. An error
  // here comes before the archive is created.
  const totalBytes = measureEntries([
    ...folders.map((name) => ({ ...fileEntry(name, 0), isFolder: true })),
    ...files.map(({ path, sizeBytes }) => fileEntry(path, sizeBytes)),
    fileEntry(metadata.path, 0),
  ]);

  // `wx` fails if the path exists, so an earlier archive is never overwritten.
  const archive = openSync(archivePath, 'wx');
  const flush = createBackgroundFlush(archive);
  const packing: Packing = {
    writer: createZipWriter(archive),
    job,
    tracker: job.trackProgress(totalBytes),
    flush,
    identities: recentIdentities(),
    vacated,
    failedCount: 0,
  };
  /** Notes them at once: reading the others may take hours, and may be cancelled. */
  function noteFailed(failed: readonly StoppingFile[]): void {
    packing.failedCount += failed.length;
    // One JSON line per failure, so that later ones can be appended without rewriting the file.
    appendFileSync(stoppingPath, failed.map((file) => `${JSON.stringify(file)}\n`).join(''));
  }
  try {
    // Also called with an empty list, which still creates the file. A filled list raises
    // `failedCount` before the loop, so nothing gets packed.
    noteFailed(stopping);
    reportProgress(0, packing);
    const modified = new Date();
    for (const name of folders) packing.writer.addFolder({ name, modified });
    const inventory: PackedFile[] = [];
    for (const file of files) {
      if (file.mayBeGone && !isNameTaken(file.source)) continue;
      try {
        // After a failure the other originals are still read to the end, with their bytes
        // discarded, so that one run names all that fail. If the first of three has changed, the
        // second and third are checked too. Files without `original` are skipped.
        if (!packing.failedCount) inventory.push(await pack(file, packing));
        else if (file.original) await readSource(file, packing, async () => {});
      } catch (error) {
        // Only an unproven original lets the loop go on. A full disk or a cancel ends the job. The
        // entry that broke off midway does no harm, since nothing is added to the archive after
        // it.
        if (!file.original || codeOf(error) !== UNPROVEN) throw error;
        noteFailed([{ ...file.original, problem: messageOf(error) }]);
      }
    }
    if (packing.failedCount) return { fileCount: 0, sizeBytes: 0 };

    // Serialized before the metadata's own record is pushed below: a text can't contain its own
    // hash. The inventory at `inventoryPath` does have that record, so verification covers the
    // metadata as well.
    const text = Buffer.from(JSON.stringify({ ...metadata.members, inventory }, null, 2));
    const entry = { name: metadata.path, modified, size: text.length };
    await packing.writer.addFile({ ...entry, read: async (take) => take(text) }, storing);
    packing.writer.finish();
    const sha256 = createHash('sha256').update(text).digest('hex');
    inventory.push({ path: metadata.path, sizeBytes: text.length, sha256 });
    writeFileSync(inventoryPath, JSON.stringify(inventory));
    packing.tracker.finish();
    // Leaves out the metadata's record: five packed files give six records and a count of 5.
    return { fileCount: inventory.length - 1, sizeBytes: fstatSync(archive).size };
  } finally {
    // The flush was given this descriptor, so it must settle before the descriptor is closed. This
    // also runs after a failure.
    await flush.settle();
    closeSync(archive);
  }
};

const reportProgress = (bytes: number, { tracker, failedCount }: Packing): void =>
  tracker.add(bytes, { failedCount });

/** The code of a source that can't be read, or is not the file that was listed. */
const UNPROVEN = 'FILE_JOB_SOURCE_UNPROVEN';

async function pack(file: FileToPack, packing: Packing): Promise<PackedFile> {
  const { path, source, sizeBytes } = file;
  // Set while `addFile` calls `read`, so it holds the hash only once `addFile` has resolved.
  let sha256 = '';
  const read = async (take: TakeChunk) => {
    sha256 = await readSource(file, packing, take);
  };
  // Reading a missing file fails with its own message.
  const modified = lstatSync(source, { throwIfNoEntry: false })?.mtime ?? new Date();
  await packing.writer.addFile({ name: path, modified, size: sizeBytes, read }, storing);
  return { path, sizeBytes, sha256 };
}

/** Finds the listed file. It may have lost its name since, and another file may have taken that. */
async function findListed(
  { source, sha256 }: FileToPack,
  { vacated, job, identities }: Packing,
): Promise<string> {
  const found = [source, ...findVacated(vacated, source)].filter(isNameTaken);
  // Hashing is needed only when several names are taken, for example when the file was set aside
  // and another now has its name. Without a listed hash nothing matches, and the first name found
  // is used.
  if (found.length > 1) {
    for (const path of found) if ((await hashKnown(path, job, identities)).hash === sha256) return path;
  }
  // If no name is taken, opening `source` fails with ENOENT, which `readSource` handles.
  return found[0] ?? source;
}

/** Returns the SHA-256 of what it has handed over. */
async function readSource(file: FileToPack, packing: Packing, take: TakeChunk): Promise<string> {
  const { sizeBytes, sha256, changed, unreadable } = file;
  const { job, flush, identities } = packing;
  const watch = {
    throwIfCancelled: job.throwIfCancelled,
    onChunk(bytes: number) {
      reportProgress(bytes, packing);
      flush.add(bytes);
    },
    async onBytes(chunk: Uint8Array) {
      try {
        await take(chunk);
      } catch (error) {
        // Tells a failed write from a failed read, so that a full disk keeps its own error code
        // below instead of being blamed on the source.
        throw markFailure(error, { side: 'destination' });
      }
    },
  };
  // Looks the file up anew on each call; otherwise the second attempt would open the same lost
  // name.
  const hash = async () =>
    (sha256 ? hashKnown : hashOpened)(await findListed(file, packing), watch, identities);
  const packed = await hash()
    .catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
      return hash(); // It has lost its name just now.
    })
    .catch((error) => {
      // Comes first, so that a cancel isn't reported as an unreadable source.
      job.throwIfCancelled();
      if (flagsOf(error).side === 'destination') throw error;
      const hasChanged = codeOf(error) === 'FILE_JOB_IDENTITY_CHANGED';
      throw new QelError(UNPROVEN, hasChanged ? changed : unreadable, { cause: error });
    });
  // Without a listed hash, the size alone decides here.
  if (packed.sizeBytes === sizeBytes && packed.hash === (sha256 ?? packed.hash)) return packed.hash;
  throw new QelError(UNPROVEN, changed);
}

/**
 * Checks one share of the archive. Each call looks for missing files in the whole directory, but
 * reads only its own entries, so all shares from 0 to `shares - 1` must run to prove every file.
 */
export const verifyZippedFiles: JobWork<'verifyZippedFiles'> = (
  { archivePath, inventoryPath, share, shares },
  job,
) =>
  withOpenFile(archivePath, async (archive) => {
    const inventory = parseFile(inventoryPath) as readonly PackedFile[];
    const expected = new Map(inventory.map((file) => [file.path, file]));
    const { entries } = judgeEntries(readArchiveDirectory(archive));
    const files = entries.filter(({ isFolder }) => !isFolder);
    const names = new Set(files.map(({ path }) => path));
    const missing = inventory.find(({ path }) => !names.has(path));
    if (missing) throw new Error(`Backup is missing an inventoried file: ${missing.path}`);

    const own = selectShare(files, share, shares);
    const tracker = job.trackProgress(own.reduce((sum, { size }) => sum + size, 0));
    for (const entry of own) {
      const { path, size } = entry;
      const file = expected.get(path);
      if (!file) throw new Error(`Backup contains an undeclared file: ${path}`);
      if (file.sizeBytes !== size) throw new Error(`Backup file size mismatch: ${path}`);
      const hash = createHash('sha256');
      // Each chunk is hashed at once because its memory may be reused. `readEntry` checks size and
      // CRC itself, so damage usually shows there before the SHA-256 is compared.
      await readEntry(archive, entry, (chunk) => {
        job.throwIfCancelled();
        hash.update(chunk);
        tracker.add(chunk.length);
      });
      if (hash.digest('hex') !== file.sha256) throw new Error(`Backup file SHA-256 mismatch: ${path}`);
    }
    tracker.finish();
    return { verifiedCount: own.length };
  });

const RUN_BYTES = 16 * 1024 * 1024;

/** Deals the entries out in short runs, so that the readers stay close together: a hard disk reads nearby data faster. */
function selectShare<Entry extends Pick<ArchiveEntry, 'size'>>(
  entries: readonly Entry[],
  share: number,
  shares: number,
): Entry[] {
  // Counts the bytes of all entries, not just the chosen ones, so that every reader computes the
  // same runs. An entry belongs wholly to the run it starts in. With three shares, sizes of 10,
  // 17, 3 and 18 MiB start at 0, 10, 27 and 30 MiB: runs 0, 0, 1 and 1. An entry after them starts
  // at 48 MiB, in run 3, and goes to share 0, so share 2 gets nothing.
  let bytes = 0;
  return entries.filter(({ size }) => {
    const run = Math.floor(bytes / RUN_BYTES);
    bytes += size;
    return run % shares === share;
  });
}
