import { isUtf8 } from 'node:buffer';
import { fstatSync, readSync } from 'node:fs';
import { ARCHIVE_LIMITS } from './archive-limits.ts';

/** One file or folder, as the archive describes it. Only its place is proven. */
export interface ArchiveEntry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly isEncrypted: boolean;
  readonly isLink: boolean;
  /** 0 for bytes as they are, 8 for deflated ones. */
  readonly method: number;
  readonly crc32: number;
  readonly size: number;
  readonly compressedSize: number;
  /** Where its bytes begin. */
  readonly dataOffset: number;
}

/** A record of the directory, whose entry has not been looked at yet. */
interface ListedEntry extends Omit<ArchiveEntry, 'dataOffset'> {
  readonly nameBytes: Buffer;
  readonly headerOffset: number;
}

interface DirectoryPlace {
  readonly offset: number;
  readonly length: number;
  readonly count: number;
}

const END = { signature: 0x06054b50, length: 22 };
const LOCATOR = { signature: 0x07064b50, length: 20 };
const LARGE_END = { signature: 0x06064b50, length: 56 };
const LISTED = { signature: 0x02014b50, length: 46 };
const HEADER = { signature: 0x04034b50, length: 30 };
const MOST_COMMENT = 0xffff;

/** These stand for a number that didn't fit and is told elsewhere. */
const SEE_LARGE_16 = 0xffff;
const SEE_LARGE_32 = 0xffffffff;

/**
 * Lists an archive in its own order. Refuses one that could be read in two ways: each entry must agree with the
 * directory and have its bytes for itself.
 */
export function readArchiveDirectory(file: number): ArchiveEntry[] {
  const { offset, length, count } = findDirectory(file);
  if (length > ARCHIVE_LIMITS.directoryBytes) {
    throw new Error('Archive central-directory metadata exceeds the configured safety limit.');
  }
  const records = cursor(readRange(file, offset, length));
  const entries: ListedEntry[] = [];
  while (!records.isAtEnd()) entries.push(readListed(records));
  if (entries.length !== count) throw new Error('Archive entry count did not match its declaration.');
  return locate(file, entries, offset);
}

function readRange(file: number, offset: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  if (readSync(file, bytes, 0, length, offset) < length) throw truncated();
  return bytes;
}

const truncated = () => new Error('Archive metadata was truncated.');

/** Takes one piece after the other, and never more than there is. */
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

function readLarge(bytes: Buffer, offset: number, label: string): number {
  const value = bytes.readBigUInt64LE(offset);
  if (value > Number.MAX_SAFE_INTEGER) {
    throw new Error(`Archive ${label} exceeds the supported safety range.`);
  }
  return Number(value);
}

function findDirectory(file: number): DirectoryPlace {
  const { size } = fstatSync(file);
  const tailLength = Math.min(size, LOCATOR.length + END.length + MOST_COMMENT);
  const tail = readRange(file, size - tailLength, tailLength);
  const at = findEnd(tail);
  const [disk = 0, firstDisk, countHere, count = 0] = [4, 6, 8, 10].map((offset) =>
    tail.readUInt16LE(at + offset),
  );
  const [length = 0, offset = 0] = [12, 16].map((place) => tail.readUInt32LE(at + place));
  const endOffset = size - tailLength + at;

  const mayBeLarge = [disk, firstDisk, countHere, count].includes(SEE_LARGE_16);
  if (mayBeLarge || length === SEE_LARGE_32 || offset === SEE_LARGE_32) {
    const locator = tail.subarray(Math.max(0, at - LOCATOR.length), at);
    // Without one, the archive has just as many entries as that number says.
    if (locator.length === LOCATOR.length && locator.readUInt32LE(0) === LOCATOR.signature) {
      return findLargeDirectory(file, locator);
    }
  }
  if (disk || firstDisk || countHere !== count) {
    throw new Error('Split ZIP archives are not supported for database restore.');
  }
  return assertRange({ offset, length, count }, endOffset);
}

/** The last end record whose comment ends with the file: there may be others in comments. */
function findEnd(tail: Buffer): number {
  for (let at = tail.length - END.length; at >= 0; at--) {
    const isEnd = tail.readUInt32LE(at) === END.signature;
    if (isEnd && at + END.length + tail.readUInt16LE(at + 20) === tail.length) return at;
  }
  throw new Error('Archive end-of-directory metadata was not found.');
}

function findLargeDirectory(file: number, locator: Buffer): DirectoryPlace {
  const isSplit = () => new Error('Split ZIP64 archives are not supported for database restore.');
  if (locator.readUInt32LE(4) !== 0 || locator.readUInt32LE(16) !== 1) throw isSplit();
  const endOffset = readLarge(locator, 8, 'ZIP64 directory offset');
  const end = readRange(file, endOffset, LARGE_END.length);
  if (end.readUInt32LE(0) !== LARGE_END.signature) {
    throw new Error('Archive ZIP64 end-of-directory metadata was invalid.');
  }
  const count = readLarge(end, 32, 'entry count');
  const isWhole = end.readUInt32LE(16) === 0 && end.readUInt32LE(20) === 0;
  if (!isWhole || readLarge(end, 24, 'entries on disk') !== count) throw isSplit();
  const length = readLarge(end, 40, 'central-directory size');
  const offset = readLarge(end, 48, 'central-directory offset');
  return assertRange({ offset, length, count }, endOffset);
}

function assertRange(place: DirectoryPlace, end: number): DirectoryPlace {
  if (place.offset + place.length <= end) return place;
  throw new Error('Archive central-directory metadata declared an unsafe byte range.');
}

function readListed({ take }: ReturnType<typeof cursor>): ListedEntry {
  const record = take(LISTED.length);
  if (record.readUInt32LE(0) !== LISTED.signature) throw truncated();
  const nameBytes = take(record.readUInt16LE(28));
  const extra = take(record.readUInt16LE(30));
  take(record.readUInt16LE(32)); // The comment.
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

/** Size, compressed size and place. Those that didn't fit follow one another in an extra field. */
function readSizes(record: Buffer, extra: Buffer): number[] {
  const sizes = [24, 20, 42].map((offset) => record.readUInt32LE(offset));
  if (!sizes.includes(SEE_LARGE_32)) return sizes;
  const fields = cursor(extra);
  for (;;) {
    const head = fields.take(4);
    const field = cursor(fields.take(head.readUInt16LE(2)));
    if (head.readUInt16LE(0) !== 1) continue;
    return sizes.map((size) => (size === SEE_LARGE_32 ? readLarge(field.take(8), 0, 'entry size') : size));
  }
}

function locate(file: number, entries: readonly ListedEntry[], directoryOffset: number): ArchiveEntry[] {
  const located = entries.map(({ nameBytes, ...entry }) => {
    const header = readRange(file, entry.headerOffset, HEADER.length + nameBytes.length);
    const agrees =
      header.readUInt32LE(0) === HEADER.signature &&
      header.readUInt16LE(8) === entry.method &&
      header.readUInt16LE(26) === nameBytes.length &&
      header.subarray(HEADER.length).equals(nameBytes);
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
