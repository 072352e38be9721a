/*
 * Packs a folder into a password-encrypted ZIP. The whole tree is listed and checked first, so a
 * link, an unsupported file type or an unusable name stops the job before the candidate is
 * created. The listing then drives one pass that writes the entries in order through a single
 * descriptor, shared by the ZIP writer and the background flush. Each chunk read is reported to
 * both the progress tracker and the flush.
 */
import { closeSync, fstatSync, lstatSync, readdirSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { candidatePathFor, ensureDirectory } from '../capture/candidates.ts';
import { createCandidate } from '../capture/create-candidate.ts';
import { atDestination } from '../jobs/failure-side.ts';
import type { JobWork } from '../jobs/worker-job.ts';
import { createBackgroundFlush } from './background-flush.ts';
import { readSourceFile } from './create-archive.ts';
import { createEncryptingEncoder } from './winzip-aes.ts';
import { createZipWriter, type TakeChunk } from './zip-writer.ts';

export interface ArchiveSourceEntry {
  readonly absolutePath: string;
  /** The entry's name; a folder's ends in "/". */
  readonly relativePath: string;
  readonly directory: boolean;
  readonly sizeBytes: number;
  readonly mtime: Date;
}

/** Lists a folder depth first, each folder's children in alphabetical order. */
export function collectArchiveEntries(sourceDir: string): ArchiveSourceEntry[] {
  const root = resolve(sourceDir);
  // `lstatSync` doesn't follow links, so a source that is itself a link to a folder is refused, as
  // is a missing one, for which the call returns undefined.
  if (!lstatSync(root, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`Encrypted export source is not a directory: ${root}`);
  }
  // Base sensitivity ranks `a`, `A` and `á` as equal. The sort is stable, so such names keep the
  // order `readdirSync` gave them.
  const { compare } = new Intl.Collator('en', { sensitivity: 'base' });
  const walk = (folder: string): ArchiveSourceEntry[] =>
    readdirSync(folder)
      .sort(compare)
      .flatMap((name) => {
        const entry = describeEntry(root, join(folder, name));
        return entry.directory ? [entry, ...walk(entry.absolutePath)] : entry;
      });
  return walk(root);
}

function describeEntry(root: string, absolutePath: string): ArchiveSourceEntry {
  const path = relative(root, absolutePath);
  const stats = lstatSync(absolutePath);
  const directory = stats.isDirectory();
  if (stats.isSymbolicLink()) throw new Error(`Encrypted exports cannot include symbolic links: ${path}`);
  if (!directory && !stats.isFile()) {
    throw new Error(`Encrypted exports cannot include unsupported filesystem entries: ${path}`);
  }
  // The checks below need the converted name: a POSIX file called `a\..\b` becomes `a/../b` and is
  // refused.
  const name = path.replaceAll('\\', '/').replace(/^\/+/, '');
  if (!name || /^[a-z]:/i.test(name) || name.split('/').includes('..')) {
    throw new Error(`Unsafe encrypted archive entry path: ${path}`);
  }
  const [relativePath, sizeBytes] = directory ? [`${name}/`, 0] : [name, stats.size];
  return { absolutePath, relativePath, directory, sizeBytes, mtime: stats.mtime };
}

/** Writes the archive under a hidden name and flushes it. The host gives it the final name. */
export const encryptDirectory: JobWork<'encryptDirectory'> = async (
  { sourceDir, destZipPath, password },
  job,
) => {
  const entries = collectArchiveEntries(sourceDir);
  const fileCount = entries.filter(({ directory }) => !directory).length;
  // Folders don't count, so a tree of empty folders fails here, before the destination is touched.
  if (!fileCount) throw new Error('Encrypted export source contains no files.');
  const tracker = job.trackProgress(entries.reduce((total, { sizeBytes }) => total + sizeBytes, 0));

  atDestination(destZipPath, () => ensureDirectory(dirname(destZipPath)));
  const candidatePath = candidatePathFor(destZipPath, job.captureId, 0);
  const archive = createCandidate(candidatePath, destZipPath, job);
  const flush = createBackgroundFlush(archive);
  try {
    const writer = createZipWriter(archive);
    let fileIndex = 0;
    for (const { absolutePath, relativePath: name, directory, sizeBytes: size, mtime: modified } of entries) {
      job.throwIfCancelled();
      if (directory) {
        writer.addFolder({ name: name.slice(0, -1), modified });
        continue;
      }
      // The first file reports index 0. After the loop `fileIndex` equals `fileCount`, which is
      // what `tracker.finish` receives.
      const progress = { fileIndex: fileIndex++, fileCount, currentPath: name };
      function onChunk(bytes: number): void {
        tracker.add(bytes, progress);
        flush.add(bytes);
      }
      // Names the file to the tracker before its first bytes are read.
      onChunk(0);
      const watch = { throwIfCancelled: job.throwIfCancelled, onChunk };
      const read = (take: TakeChunk) => readSourceFile(absolutePath, size, watch, take);
      await writer.addFile({ name, modified, size, read }, await createEncryptingEncoder(password));
    }
    writer.finish();
    await flush.finish();
    tracker.finish({ fileIndex, fileCount });
    return { candidatePath, fileCount, sizeBytes: fstatSync(archive).size };
  } finally {
    // After a failure a flush may still be using the descriptor, so closing must wait for it.
    await flush.settle();
    closeSync(archive);
  }
};
