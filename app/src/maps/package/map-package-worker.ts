import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync, writeFile, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { crc32 } from 'node:zlib';
import {
  type ArchiveEntry,
  createBackgroundFlush,
  createProgressTracker,
  type FileStamp,
  flushFolder,
  freeBytes,
  hashOpened,
  recentIdentities,
  writeFlushed,
} from '../../utils/files/index.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import {
  attachOfflineMapContext,
  classifyOfflineMapError,
  type MapStage,
  offlineMapError,
} from '../offline-map-error.ts';
import { assertPlainPath } from '../plain-path.ts';
import {
  type CheckedMapPackage,
  isTileArchive,
  MANIFEST_FILE,
  type MapPackageFile,
  manifestFromEnvelope,
} from './manifest.ts';
import { type OpenMapPackage, openPackage } from './open-package.ts';
import type { MapPackageJobs } from './package-jobs.ts';
import { validatePmtiles } from './pmtiles-header.ts';

/** What loading a package leaves free on the drive. */
const SPARE_BYTES = 256 * 1024 ** 2;
/** Smaller files are flushed in groups. */
const LARGE_BYTES = 16 * 1024 ** 2;

/** A file of the package, and where its bytes lie in the archive. */
type PackedFile = MapPackageFile & { readonly entry: ArchiveEntry };

/** Watches each chunk of a file before it is written. */
type Watch = (chunk: Uint8Array) => void;

/** Fewer, larger chunks: on a busy computer, each waits for its turn. */
const memory = Buffer.allocUnsafeSlow(4 * 1024 ** 2);

const writeInBackground = promisify(writeFile);

let opened: (OpenMapPackage & CheckedMapPackage) | undefined;

async function inStage<Result>(stage: MapStage, work: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw attachOfflineMapContext(error, { stage });
  }
}

/** Sorts the files into those to write and those whose content another one has already. */
function planFiles({ entries, manifest }: OpenMapPackage & CheckedMapPackage) {
  if (entries.size !== manifest.files.length + 1) throw offlineMapError('map_unexpected_files');
  const contents = new Map<string, PackedFile>();
  const repeated: PackedFile[] = [];
  for (const file of manifest.files) {
    const entry = entries.get(file.name);
    if (entry?.size !== file.size) throw offlineMapError('map_file_size');
    const first = contents.get(file.sha256);
    if (first && first.size !== file.size) throw offlineMapError('map_file_conflict');
    if (first) repeated.push({ ...file, entry });
    else contents.set(file.sha256, { ...file, entry });
  }
  return { contents: [...contents.values()], repeated };
}

/** Writes one file and returns its descriptor, still open so that the caller can flush it. */
async function extract(archive: number, file: PackedFile, folder: string, watch: Watch): Promise<number> {
  const target = openSync(join(folder, file.sha256), 'wx');
  const flush = file.size > LARGE_BYTES ? createBackgroundFlush(target) : null;
  try {
    await checkContent(archive, file, (chunk) => {
      watch(chunk);
      if (!flush) return writeFileSync(target, chunk);
      flush.add(chunk.length);
      return writeInBackground(target, chunk);
    });
    await flush?.finish();
    return target;
  } catch (error) {
    await flush?.settle();
    closeSync(target);
    throw error;
  }
}

/** Reads a file of the archive once, for its CRC, its hash and whatever `take` does with the bytes meanwhile. */
async function checkContent(
  archive: number,
  { name, size, sha256, entry }: PackedFile,
  take: (chunk: Uint8Array) => Promise<void> | void,
): Promise<void> {
  const hash = createHash('sha256');
  let checksum = 0;
  let start: Uint8Array | undefined;
  for (let done = 0; done < size; ) {
    const length = Math.min(memory.length, size - done);
    const bytesRead = readSync(archive, memory, 0, length, entry.dataOffset + done);
    if (!bytesRead) throw offlineMapError('map_archive_incomplete');
    const chunk = memory.subarray(0, bytesRead);
    const taking = take(chunk);
    start ??= copyStart(chunk);
    checksum = crc32(chunk, checksum);
    hash.update(chunk);
    await taking;
    done += bytesRead;
  }
  if (checksum !== entry.crc32) throw offlineMapError('map_archive_integrity');
  if (hash.digest('hex') !== sha256) throw offlineMapError('map_content_integrity');
  if (start && isTileArchive(name)) validatePmtiles(start, size);
}

/** The memory of a chunk is used again for the next one. */
const copyStart = (chunk: Uint8Array): Uint8Array => new Uint8Array(chunk.subarray(0, 1024));

/** Reads an installed file, and returns the stamp that it had all the while. */
async function verifyFile(
  path: string,
  { name, size, sha256 }: MapPackageFile,
  throwIfCancelled: () => void,
  identities: ReturnType<typeof recentIdentities>,
): Promise<FileStamp> {
  assertPlainPath(path);
  let start: Uint8Array | undefined;
  const onBytes = (chunk: Uint8Array) => {
    start ??= copyStart(chunk);
    return undefined;
  };
  const found = await hashOpened(path, { throwIfCancelled, onBytes }, identities);
  if (!start || found.sizeBytes !== size || found.hash !== sha256) {
    throw offlineMapError('map_content_integrity', {
      detail: 'An installed map file failed its integrity check. Load the package again.',
    });
  }
  if (isTileArchive(name)) validatePmtiles(start, size);
  return found.identity.stamp;
}

answerJobs<MapPackageJobs>({
  openPackage: ({ file, keys, appVersion }) =>
    inStage('archive', async () => {
      const archive = openPackage(file);
      const checked = await inStage('manifest', () =>
        manifestFromEnvelope(archive.envelope, keys, appVersion),
      );
      opened = { ...archive, ...checked };
      return checked;
    }),

  async extractFiles({ folder }, job) {
    if (!opened) throw new Error('Open a package first.');
    const { archive, envelope, total } = opened;
    const { contents, repeated } = planFiles(opened);
    const free = freeBytes(folder);
    if (free !== null && free < total + SPARE_BYTES) throw offlineMapError('map_space');

    const tracker = createProgressTracker(total, ({ transferred = 0 }) =>
      job.report({ done: transferred, total }),
    );
    const watch = (chunk: Uint8Array) => {
      job.throwIfCancelled();
      tracker.add(chunk.length);
    };
    await inStage('content', async () => {
      await writeFlushed(contents, (file) => extract(archive, file, folder, watch));
      for (const file of repeated) await checkContent(archive, file, watch);
    });
    await inStage('install', () => {
      writeFileSync(join(folder, MANIFEST_FILE), JSON.stringify(envelope), { flag: 'wx', flush: true });
      flushFolder(folder);
    });
    return undefined;
  },

  async verifyFiles({ folder, files }, job) {
    const identities = recentIdentities();
    const stamps = new Map<string, FileStamp>();
    for (const file of files) {
      if (stamps.has(file.sha256)) continue;
      const path = join(folder, file.sha256);
      try {
        stamps.set(file.sha256, await verifyFile(path, file, () => job.throwIfCancelled(), identities));
      } catch (error) {
        // A file that was swapped or written to during the read is as unusable as one with other bytes.
        const isKnown = classifyOfflineMapError(error).code !== 'map_operation_failed';
        const fault = isKnown ? error : offlineMapError('map_content_integrity', { cause: error });
        throw Object.assign(fault as Error, { verificationFile: path });
      }
    }
    return stamps;
  },
});
