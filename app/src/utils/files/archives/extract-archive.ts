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
    atDestination(destDir, () => ensureDirectory(destDir));
    assertRoom(destDir, expandedBytes);

    const tracker = job.trackProgress(expandedBytes);
    for (const { path, isFolder } of entries) if (isFolder) makeFolder(join(destDir, path));
    await writeFlushed(
      entries.filter(({ isFolder }) => !isFolder),
      (entry) => {
        job.throwIfCancelled();
        return writeEntry(archive, entry, join(destDir, entry.path), (bytes) => {
          job.throwIfCancelled();
          tracker.add(bytes);
        });
      },
    );
    tracker.finish();
    return { destDir, entryCount: entries.length, expandedBytes, compressedBytes };
  } finally {
    closeSync(archive);
  }
};

const makeFolder = (folder: string) => atDestination(folder, () => mkdirSync(folder, { recursive: true }));

function assertRoom(folder: string, bytes: number): void {
  const reserve = Math.max(MIN_RESERVE_BYTES, Math.ceil(bytes * 0.05));
  const free = freeBytes(folder);
  if (free !== null && free < bytes + reserve) {
    throw new Error('Insufficient free disk space to extract this backup safely.');
  }
}

/** Returns the new file's descriptor, still open so that the caller can flush it. */
async function writeEntry(
  archive: number,
  entry: ArchiveEntry,
  target: string,
  onWritten: (bytes: number) => void,
): Promise<number> {
  makeFolder(dirname(target));
  const file = atDestination(target, () => openSync(target, 'wx'));
  try {
    await readEntry(archive, entry, (chunk) => {
      writeFileSync(file, chunk);
      onWritten(chunk.length);
    });
    return file;
  } catch (error) {
    closeSync(file);
    removeFileSync(target);
    throw recordFailureSide(error, target);
  }
}
