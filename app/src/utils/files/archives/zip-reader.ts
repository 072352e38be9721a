/** Reads a package ZIP for verification; unpacks nothing. Ignores the CRC, so a changed byte shows as a wrong SHA-256. */
import { createHash } from 'node:crypto';
import { closeSync, openSync, read, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { createInflateRaw } from 'node:zlib';
import { codeOf } from '../../../shared/errors.ts';
import { normalizePath, packagePathKey } from '../../../shared/packages/manifest-rules.ts';
import { logFor } from '../../rolling-log.ts';
import { throwIfAborted } from '../cancellation.ts';
import { type FileStamp, stampOf } from '../capture/file-identity.ts';
import { EXTRA_ID, FLAG, METHOD } from './zip-format.ts';
import {
  type DirectoryLocation,
  directoryCursor,
  findEndOfDirectory,
  findExtraBlocks,
  findOverlap,
  findZip64Directory,
  hasDirectoryRecordAt,
  pointsToZip64,
  readLocalHeader,
  resolveZip64,
  singleDiskDirectory,
} from './zip-parser.ts';

export interface WinZipAesInfo {
  readonly version: number;
  readonly vendor: string;
  readonly strength: number;
  readonly actualMethod: number;
}

export interface ZipEntry {
  /** Ends with "/" for a folder. */
  readonly name: string;
  readonly flags: number;
  readonly method: number;
  readonly encrypted: boolean;
  readonly aes: WinZipAesInfo | null;
  readonly compSize: number;
  readonly uncompSize: number;
  readonly localOff: number;
}

export interface LocalEntryInfo extends Pick<ZipEntry, 'method' | 'compSize' | 'flags' | 'aes'> {
  readonly dataOffset: number;
}

/** An open archive. Its owner calls `closeZipReader`. */
export interface ZipReader {
  readonly fd: number;
  readonly zipPath: string;
  readonly fileSize: number;
  readonly centralOffset: number;
  /** Taken from the path before the file was opened. */
  readonly identity: FileStamp;
  /** In directory order. No two names differ only in letter case or in how accents are stored. */
  readonly entries: ReadonlyMap<string, ZipEntry>;
}

export interface EntryReadOptions {
  /** Whether to return the bytes too. */
  readonly collect?: boolean;
  readonly maxOutputBytes?: number;
  /** Its exceptions are ignored. */
  readonly onBytes?: (progress: { readonly bytesProcessed: number; readonly totalBytes: number }) => void;
  readonly signal?: AbortSignal | undefined;
}

export interface ZipEntryDigest {
  readonly buffer: Buffer | null;
  readonly hash: string;
  readonly sizeBytes: number;
}

const CHUNK_BYTES = 1024 * 1024;
const AES_BLOCK_BYTES = 7;

const readAsync = promisify(read);
const utf8 = new TextDecoder();

export function normalizeAndValidateEntryName(name: string): string {
  const path = name.replaceAll('\\', '/');
  if (!path || /^(\/|[a-z]:)/i.test(path) || path.split('/').includes('..')) {
    throw new Error(`Unsafe ZIP entry path: ${path || '(empty)'}`);
  }
  return normalizePath(path);
}

const nameOf = (bytes: Buffer): string => normalizeAndValidateEntryName(utf8.decode(bytes));

export function openZipReader(zipPath: string): ZipReader {
  const identity = stampOf(statSync(zipPath, { bigint: true }));
  const fileSize = Number(identity.size);
  const fd = openSync(zipPath, 'r');
  try {
    const directory = resolveCentralDirectory(fd, fileSize);
    const entries = readEntries(fd, directory);
    return { fd, zipPath, fileSize, centralOffset: directory.offset, identity, entries };
  } catch (error) {
    closeSync(fd);
    throw error;
  }
}

/** Never throws. */
export function closeZipReader({ fd }: ZipReader): void {
  try {
    closeSync(fd);
  } catch (error) {
    logFor('files').warn('An archive could not be closed.', { code: codeOf(error) });
  }
}

function resolveCentralDirectory(fd: number, fileSize: number): DirectoryLocation {
  const end = findEndOfDirectory(fd, fileSize);
  const isZip64 = pointsToZip64(end);
  const directory = isZip64 ? findZip64Directory(fd, end) : singleDiskDirectory(end);
  if (!directory) throw new Error('ZIP64 end-of-central-directory locator is missing.');
  if (directory.offset + directory.length > fileSize) {
    throw new Error(`${isZip64 ? 'ZIP64' : 'ZIP'} central directory exceeds the archive size.`);
  }
  return directory;
}

function readEntries(fd: number, { offset, length, count }: DirectoryLocation): Map<string, ZipEntry> {
  const entries = new Map<string, ZipEntry>();
  const seen = new Set<string>();
  const nextRecord = directoryCursor(fd, offset);
  let position = offset;
  while (entries.size < count) {
    const record = nextRecord();
    const name = nameOf(record.nameBytes);
    const key = packagePathKey(name);
    if (seen.has(key)) throw new Error(`Duplicate ZIP entry path: ${name}`);
    seen.add(key);
    const { flags, method, compressedSize, size, headerOffset } = resolveZip64(record);
    entries.set(name, {
      name,
      flags,
      method,
      encrypted: (flags & FLAG.encrypted) !== 0,
      aes: parseWinZipAesExtra(record.extra),
      compSize: compressedSize,
      uncompSize: size,
      localOff: headerOffset,
    });
    position = record.nextOffset;
  }
  // Archive tools read on past a lowered entry count or size, and would extract files that were never checked.
  if (position !== offset + length || hasDirectoryRecordAt(fd, position)) {
    throw new Error('ZIP central directory size does not match its entries.');
  }
  return entries;
}

function parseWinZipAesExtra(extra: Buffer): WinZipAesInfo | null {
  const [block, second] = findExtraBlocks(extra, EXTRA_ID.winZipAes);
  if (!block) return null;
  if (block.length !== AES_BLOCK_BYTES) throw new Error('Malformed WinZip AES extra field.');
  if (second) throw new Error('Duplicate WinZip AES extra field.');
  return {
    version: block.readUInt16LE(0),
    vendor: block.toString('latin1', 2, 4),
    strength: block.readUInt8(4),
    actualMethod: block.readUInt16LE(5),
  };
}

/** Checks the entry's local header against its directory record. */
export function getLocalEntryDataInfo(reader: ZipReader, entry: ZipEntry): LocalEntryInfo {
  const { name, method, compSize } = entry;
  const header = readLocalHeader(reader.fd, entry.localOff);
  if (!header) throw new Error(`Invalid local ZIP header for ${name}`);
  if (nameOf(header.nameBytes) !== name || header.method !== method) {
    throw new Error(`Local ZIP header does not match the central directory for ${name}.`);
  }
  const { dataOffset, flags } = header;
  if (dataOffset + compSize > reader.fileSize) {
    throw new Error(`ZIP entry data exceeds the archive size for ${name}.`);
  }
  return { method, compSize, dataOffset, flags, aes: parseWinZipAesExtra(header.extra) };
}

/** Checks every local header, and that no two entries share a byte. */
export function collectLocalEntryInfo(reader: ZipReader): Map<string, LocalEntryInfo> {
  const infos = new Map<string, LocalEntryInfo>();
  const ranges = [...reader.entries.values()].map((entry) => {
    const info = getLocalEntryDataInfo(reader, entry);
    const { name, localOff: headerOffset, compSize: compressedSize } = entry;
    infos.set(name, info);
    return { name, headerOffset, compressedSize, dataOffset: info.dataOffset };
  });
  const overlap = findOverlap(ranges, reader.centralOffset);
  if (overlap?.later) throw new Error(`ZIP entries overlap: ${overlap.name} and ${overlap.later}`);
  if (overlap) throw new Error(`ZIP entry overlaps the central directory: ${overlap.name}`);
  return infos;
}

/** Accepts only what Kestrune writes: WinZip AE-2 with AES-256, stored. */
export function assertQelEncryptedEntryProfile(entry: ZipEntry, local: LocalEntryInfo): void {
  const { name } = entry;
  if (!(entry.flags & local.flags & FLAG.encrypted)) {
    throw new Error(`Encrypted QEL ZIP entry is missing its encryption flag: ${name}`);
  }
  const hasProfile = ({ method, aes }: ZipEntry | LocalEntryInfo) =>
    method === METHOD.winZipAes &&
    aes?.version === 2 &&
    aes.vendor === 'AE' &&
    aes.strength === 3 &&
    aes.actualMethod === METHOD.stored;
  if (![entry, local].every(hasProfile)) throw new Error(`Unsupported encrypted ZIP profile for ${name}.`);
  if (entry.flags !== local.flags) {
    throw new Error(`Local encrypted ZIP metadata does not match the central directory for ${name}.`);
  }
}

/** Hashes one unencrypted entry. Returns null if no entry has exactly this name. */
export async function consumeZipEntry(
  reader: ZipReader,
  name: string,
  options: EntryReadOptions = {},
): Promise<ZipEntryDigest | null> {
  const entry = reader.entries.get(name);
  if (!entry) return null;
  const { dataOffset, method, compSize } = getLocalEntryDataInfo(reader, entry);
  if (method !== METHOD.stored && method !== METHOD.deflated) {
    throw new Error(`Unsupported compression method ${method} for ${name}.`);
  }
  const { maxOutputBytes = entry.uncompSize, signal } = options;
  const limit = Math.min(Math.max(maxOutputBytes, 0), entry.uncompSize);
  const digest = createEntryDigest(entry.uncompSize, options);
  const inflate = (data: AsyncIterable<Buffer>) => {
    const output = createInflateRaw({ chunkSize: Math.min(CHUNK_BYTES, Math.max(limit, 1024)) });
    // Every failure also destroys `output`, so the loop below throws it.
    return { output, ended: pipeline(data, output).catch(() => {}) };
  };

  throwIfCancelled(signal);
  const data = readRange(reader.fd, dataOffset, compSize);
  const inflated = method === METHOD.deflated ? inflate(data) : null;
  try {
    for await (const chunk of inflated?.output ?? data) {
      throwIfCancelled(signal);
      if (digest.size() + chunk.length > limit) {
        throw new Error(`ZIP entry expands beyond its declared size: ${name}`);
      }
      digest.add(chunk);
    }
  } finally {
    // No read may be under way when the caller closes the archive.
    await inflated?.ended;
    await data.return();
  }
  // Behind the end of the compressed data, some archive tools would find another file.
  const isWhole = !inflated || inflated.output.bytesWritten === compSize;
  if (digest.size() !== entry.uncompSize || !isWhole) {
    throw new Error(`ZIP entry size does not match the central directory: ${name}`);
  }
  return digest.finish();
}

export const throwIfCancelled = (signal: AbortSignal | undefined): void =>
  throwIfAborted(signal, 'Operation cancelled.');

/** Counts, hashes, reports and, if asked, keeps an entry's bytes. */
export function createEntryDigest(totalBytes: number, { collect, onBytes }: EntryReadOptions) {
  const hash = createHash('sha256');
  const kept: Buffer[] = [];
  let sizeBytes = 0;
  return {
    size: () => sizeBytes,
    add(chunk: Buffer): void {
      sizeBytes += chunk.length;
      hash.update(chunk);
      if (collect) kept.push(chunk);
      try {
        onBytes?.({ bytesProcessed: sizeBytes, totalBytes });
      } catch {
        // A failed progress report must not make a sound entry look damaged.
      }
    },
    finish: (): ZipEntryDigest => ({
      buffer: collect ? Buffer.concat(kept) : null,
      hash: hash.digest('hex'),
      sizeBytes,
    }),
  };
}

/** Reads at explicit positions, one chunk ahead of the consumer. Ends early at the end of the file. */
export async function* readRange(fd: number, start: number, length: number): AsyncGenerator<Buffer, void> {
  function readFrom(done: number): Promise<Buffer> {
    const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, length - done));
    if (!chunk.length) return Promise.resolve(chunk);
    const reading = readAsync(fd, chunk, 0, chunk.length, start + done).then(({ bytesRead }) =>
      chunk.subarray(0, bytesRead),
    );
    reading.catch(() => {}); // Thrown where the chunk is awaited.
    return reading;
  }
  let next = readFrom(0);
  try {
    for (let done = 0, chunk = await next; chunk.length; chunk = await next) {
      done += chunk.length;
      next = readFrom(done);
      yield chunk;
    }
  } finally {
    await Promise.allSettled([next]);
  }
}
