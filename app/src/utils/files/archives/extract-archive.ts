/*
 * Unpacks a ZIP file into a folder, alone or as one of several jobs that divide its files. The
 * directory is read and judged in full before the destination is touched. Share 0 then checks the
 * room and makes the listed folders, while each share writes the files `takeShare` gives it. Every
 * chunk from `readEntry` is written first, then passed to the hash, if one is wanted, and to the
 * tracker.
 */
import { createHash } from 'node:crypto';
import { closeSync, fstatSync, mkdirSync, openSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { ensureDirectory } from '../capture/candidates.ts';
import { freeBytes } from '../free-bytes.ts';
import { writeFlushed } from '../jobs/copy-list.ts';
import { atDestination, recordFailureSide } from '../jobs/failure-side.ts';
import type { JobWork } from '../jobs/worker-job.ts';
import { removeFileSync } from '../rename-remove.ts';
import { judgeEntries } from './judge-entries.ts';
import { type ArchiveEntry, readArchiveDirectory } from './read-directory.ts';
import { readEntry } from './read-entry.ts';

const MIN_RESERVE_BYTES = 512 * 1024 ** 2;

/** Validates the whole archive before writing anything. After a failure, the files already complete remain. */
export const extractArchive: JobWork<'extractArchive'> = async (payload, job) => {
  const destDir = resolve(payload.destDir);
  const archive = openSync(payload.zipPath, 'r');
  try {
    const stats = fstatSync(archive);
    if (!stats.isFile() || !stats.size) throw new Error('Archive extraction requires a non-empty ZIP file.');
    const { entries, expandedBytes, compressedBytes } = judgeEntries(readArchiveDirectory(archive));
    // The folder must exist before `assertRoom` measures the disk it is on.
    atDestination(destDir, () => ensureDirectory(destDir));
    const { share = { index: 0, of: 1 }, hashesPath } = payload;
    // The check covers the whole archive, so one share makes it for all.
    if (share.index === 0) {
      assertRoom(destDir, expandedBytes);
      for (const { path, isFolder } of entries) if (isFolder) makeFolder(join(destDir, path));
    }
    const files = takeShare(
      entries.filter(({ isFolder }) => !isFolder),
      share,
    );
    const tracker = job.trackProgress(files.reduce((sum, { size }) => sum + size, 0));
    const hashes: [path: string, sha256: string][] = [];
    await writeFlushed(files, async (entry) => {
      job.throwIfCancelled();
      const hash = hashesPath ? createHash('sha256') : null;
      const file = await writeEntry(archive, entry, join(destDir, entry.path), (chunk) => {
        // Throwing here ends `readEntry` in the middle of a file, and `writeEntry` then removes
        // the partial file.
        job.throwIfCancelled();
        hash?.update(chunk);
        tracker.add(chunk.length);
      });
      if (hash) hashes.push([entry.path, hash.digest('hex')]);
      return file;
    });
    if (hashesPath) atDestination(hashesPath, () => writeFileSync(hashesPath, JSON.stringify(hashes)));
    tracker.finish();
    // The count and both sums describe the whole archive, even when this job wrote only its share.
    return { destDir, entryCount: entries.length, expandedBytes, compressedBytes };
  } finally {
    closeSync(archive);
  }
};

/** Gives each file to the share that is smallest so far. Every job of an archive must divide it alike. */
function takeShare<File extends { readonly size: number }>(
  files: readonly File[],
  { index, of }: { readonly index: number; readonly of: number },
): readonly File[] {
  const bytes = new Array<number>(of).fill(0);
  // The callback must see the other shares' files too, because they move the totals. With two
  // shares, sizes 10, 4 and 5 go to 0, 1 and 1, leaving 11 and 11; a tie goes to the lower index.
  return files.filter(({ size }) => {
    const smallest = bytes.indexOf(Math.min(...bytes));
    bytes[smallest] = (bytes[smallest] ?? 0) + size + 1; // Empty files count too.
    return smallest === index;
  });
}

const makeFolder = (folder: string) => atDestination(folder, () => mkdirSync(folder, { recursive: true }));

function assertRoom(folder: string, bytes: number): void {
  // The fixed reserve rules up to 10 GiB of content. Beyond that 5% is more: 100 GiB needs 105 GiB
  // free.
  const reserve = Math.max(MIN_RESERVE_BYTES, Math.ceil(bytes * 0.05));
  const free = freeBytes(folder);
  // When the free space is unknown (null), extraction goes ahead unchecked.
  if (free !== null && free < bytes + reserve) {
    throw new Error('Insufficient free disk space to extract this backup safely.');
  }
}

/** Returns the new file's descriptor, still open so that the caller can flush it. */
async function writeEntry(
  archive: number,
  entry: ArchiveEntry,
  target: string,
  onWritten: (chunk: Uint8Array) => void,
): Promise<number> {
  // An archive may list a file without its folder, and a share other than 0 makes no folders
  // beforehand.
  makeFolder(dirname(target));
  // `wx` fails if the target exists. Opening outside the `try` keeps the cleanup below from
  // deleting that existing file.
  const file = atDestination(target, () => openSync(target, 'wx'));
  try {
    await readEntry(archive, entry, (chunk) => {
      writeFileSync(file, chunk);
      onWritten(chunk);
    });
    return file;
  } catch (error) {
    // The caller never receives this descriptor after a failure, so it is closed here.
    closeSync(file);
    removeFileSync(target);
    throw recordFailureSide(error, { destPath: target });
  }
}
