import { isUtf8 } from 'node:buffer';
import { fstatSync, readSync } from 'node:fs';
import { ARCHIVE_LIMITS } from './archive-limits.ts';

/** A file or folder as the archive declares it. Its position is verified; its size and CRC are not yet. */
export interface ArchiveEntry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly isEncrypted: boolean;
  readonly isLink: boolean;
  /** 0 for stored, 8 for deflated. */
  readonly method: number;
  readonly crc32: number;
  readonly size: number;
  readonly compressedSize: number;
  /** The offset of the entry's data in the archive. */
  readonly dataOffset: number;
}

/** A central directory record, not yet compared with its local header. */
interface DirectoryRecord extends Omit<ArchiveEntry, 'dataOffset'> {
  readonly nameBytes: Buffer;
  readonly headerOffset: number;
}

interface DirectoryLocation {
  readonly offset: number;
  readonly length: number;
  readonly count: number;
}

const END_OF_DIRECTORY = { signature: 0x06054b50, length: 22 };
const ZIP64_LOCATOR = { signature: 0x07064b50, length: 20 };
const ZIP64_END_OF_DIRECTORY = { signature: 0x06064b50, length: 56 };
const DIRECTORY_RECORD = { signature: 0x02014b50, length: 46 };
const LOCAL_HEADER = { signature: 0x04034b50, length: 30 };
const MAX_COMMENT_BYTES = 0xffff;

/** A field with this value has its real value in a ZIP64 record. */
const ZIP64_MARKER_16 = 0xffff;
const ZIP64_MARKER_32 = 0xffffffff;

/**
 * Lists the entries in directory order. Refuses an ambiguous archive: every local header must match the central
 * directory, and no entries may overlap.
 */
export function readArchiveDirectory(file: number): ArchiveEntry[] {
  const { offset, length, count } = findDirectory(file);
  if (length > ARCHIVE_LIMITS.directoryBytes) {
    throw new Error('Archive central-directory metadata exceeds the configured safety limit.');
  }
  const records = cursor(readRange(file, offset, length));
  const entries: DirectoryRecord[] = [];
  while (!records.isAtEnd()) entries.push(readDirectoryRecord(records));
  if (entries.length !== count) throw new Error('Archive entry count did not match its declaration.');
  return checkLocalHeaders(file, entries, offset);
}

function readRange(file: number, offset: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  if (readSync(file, bytes, 0, length, offset) < length) throw truncated();
  return bytes;
}

const truncated = () => new Error('Archive metadata was truncated.');

/** Reads a buffer piece by piece, and throws at an attempt to read past its end. */
function cursor(bytes: Buffer) {
  let at = 0;
  return {
    isAtEnd: () => at === bytes.length,
    take(length: number): Buffer {
      if (at + length > bytes.length) throw truncated();
      at += length;
      return bytes.subarray(at - length, at);
    },
  };
}

function readUInt64(bytes: Buffer, offset: number, label: string): number {
  const value = bytes.readBigUInt64LE(offset);
  if (value > Number.MAX_SAFE_INTEGER) {
    throw new Error(`Archive ${label} exceeds the supported safety range.`);
  }
  return Number(value);
}

function findDirectory(file: number): DirectoryLocation {
  const { size } = fstatSync(file);
  const tailLength = Math.min(size, ZIP64_LOCATOR.length + END_OF_DIRECTORY.length + MAX_COMMENT_BYTES);
  const tail = readRange(file, size - tailLength, tailLength);
  const at = findEndOfDirectory(tail);
  const [disk = 0, firstDisk, countHere, count = 0] = [4, 6, 8, 10].map((offset) =>
    tail.readUInt16LE(at + offset),
  );
  const [length = 0, offset = 0] = [12, 16].map((place) => tail.readUInt32LE(at + place));
  const endOffset = size - tailLength + at;

  const hasZip64Marker = [disk, firstDisk, countHere, count].includes(ZIP64_MARKER_16);
  if (hasZip64Marker || length === ZIP64_MARKER_32 || offset === ZIP64_MARKER_32) {
    const locator = tail.subarray(Math.max(0, at - ZIP64_LOCATOR.length), at);
    // Without a ZIP64 locator the values are literal, such as exactly 65,535 entries.
    if (locator.length === ZIP64_LOCATOR.length && locator.readUInt32LE(0) === ZIP64_LOCATOR.signature) {
      return findZip64Directory(file, locator);
    }
  }
  if (disk || firstDisk || countHere !== count) {
    throw new Error('Split ZIP archives are not supported for database restore.');
  }
  return assertRange({ offset, length, count }, endOffset);
}

/** Finds the end record whose comment ends at the end of the file; a comment may contain false signatures. */
function findEndOfDirectory(tail: Buffer): number {
  for (let at = tail.length - END_OF_DIRECTORY.length; at >= 0; at--) {
    const isEnd = tail.readUInt32LE(at) === END_OF_DIRECTORY.signature;
    if (isEnd && at + END_OF_DIRECTORY.length + tail.readUInt16LE(at + 20) === tail.length) return at;
  }
  throw new Error('Archive end-of-directory metadata was not found.');
}

function findZip64Directory(file: number, locator: Buffer): DirectoryLocation {
  const splitArchive = () => new Error('Split ZIP64 archives are not supported for database restore.');
  if (locator.readUInt32LE(4) !== 0 || locator.readUInt32LE(16) !== 1) throw splitArchive();
  const endOffset = readUInt64(locator, 8, 'ZIP64 directory offset');
  const end = readRange(file, endOffset, ZIP64_END_OF_DIRECTORY.length);
  if (end.readUInt32LE(0) !== ZIP64_END_OF_DIRECTORY.signature) {
    throw new Error('Archive ZIP64 end-of-directory metadata was invalid.');
  }
  const count = readUInt64(end, 32, 'entry count');
  const isSingleDisk = end.readUInt32LE(16) === 0 && end.readUInt32LE(20) === 0;
  if (!isSingleDisk || readUInt64(end, 24, 'entries on disk') !== count) throw splitArchive();
  const length = readUInt64(end, 40, 'central-directory size');
  const offset = readUInt64(end, 48, 'central-directory offset');
  return assertRange({ offset, length, count }, endOffset);
}

function assertRange(place: DirectoryLocation, end: number): DirectoryLocation {
  if (place.offset + place.length <= end) return place;
  throw new Error('Archive central-directory metadata declared an unsafe byte range.');
}

function readDirectoryRecord({ take }: ReturnType<typeof cursor>): DirectoryRecord {
  const record = take(DIRECTORY_RECORD.length);
  if (record.readUInt32LE(0) !== DIRECTORY_RECORD.signature) throw truncated();
  const nameBytes = take(record.readUInt16LE(28));
  const extra = take(record.readUInt16LE(30));
  take(record.readUInt16LE(32)); // Skips the entry's comment.
  // Decoding would replace the bad bytes, and the file would be unpacked under another name.
  if (!isUtf8(nameBytes)) throw new Error(`Archive entry has a name that is not UTF-8: ${nameBytes}`);
  const name = nameBytes.toString();
  const attributes = record.readUInt32LE(38);
  const isUnixLink = ((attributes >>> 16) & 0xf000) === 0xa000;
  const isWindowsLink = (attributes & 0x400) !== 0;
  const [size = 0, compressedSize = 0, headerOffset = 0] = readSizes(record, extra);
  return {
    name,
    nameBytes,
    isFolder: /[/\\]$/.test(name),
    isEncrypted: (record.readUInt16LE(8) & 1) === 1,
    isLink: isUnixLink || isWindowsLink,
    method: record.readUInt16LE(10),
    crc32: record.readUInt32LE(16),
    size,
    compressedSize,
    headerOffset,
  };
}

/**
 * Returns size, compressed size and header offset. Values over 32 bits come, in that order, from the ZIP64 extra
 * field.
 */
function readSizes(record: Buffer, extra: Buffer): number[] {
  const sizes = [24, 20, 42].map((offset) => record.readUInt32LE(offset));
  if (!sizes.includes(ZIP64_MARKER_32)) return sizes;
  const fields = cursor(extra);
  for (;;) {
    const head = fields.take(4);
    const field = cursor(fields.take(head.readUInt16LE(2)));
    if (head.readUInt16LE(0) !== 1) continue;
    return sizes.map((size) =>
      size === ZIP64_MARKER_32 ? readUInt64(field.take(8), 0, 'entry size') : size,
    );
  }
}

function checkLocalHeaders(
  file: number,
  entries: readonly DirectoryRecord[],
  directoryOffset: number,
): ArchiveEntry[] {
  const located = entries.map(({ nameBytes, ...entry }) => {
    const header = readRange(file, entry.headerOffset, LOCAL_HEADER.length + nameBytes.length);
    const agrees =
      header.readUInt32LE(0) === LOCAL_HEADER.signature &&
      header.readUInt16LE(8) === entry.method &&
      header.readUInt16LE(26) === nameBytes.length &&
      header.subarray(LOCAL_HEADER.length).equals(nameBytes);
    if (!agrees) throw new Error(`Archive entry did not match the central directory: ${entry.name}`);
    return { ...entry, dataOffset: entry.headerOffset + header.length + header.readUInt16LE(28) };
  });

  let end = directoryOffset;
  for (const entry of [...located].sort((one, other) => other.headerOffset - one.headerOffset)) {
    if (entry.dataOffset + entry.compressedSize > end) {
      throw new Error(`Archive contained overlapping entries: ${entry.name}`);
    }
    end = entry.headerOffset;
  }
  return located;
}
