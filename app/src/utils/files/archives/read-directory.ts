import { isUtf8 } from 'node:buffer';
import { fstatSync } from 'node:fs';
import { ARCHIVE_LIMITS } from './archive-limits.ts';
import { FLAG, ZIP64_LOCATOR, ZIP64_MARKER_16, ZIP64_MARKER_32 } from './zip-format.ts';
import {
  type DirectoryLocation,
  type DirectoryRecord,
  directoryCursor,
  findEndOfDirectory,
  findOverlap,
  findZip64Directory,
  pointsToZip64,
  readLocalHeader,
  resolveZip64,
  singleDiskDirectory,
  type ZipFault,
  ZipFormatError,
} from './zip-parser.ts';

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

const REFUSALS: Readonly<Record<Exclude<ZipFault, 'too_large'>, string>> = {
  no_end: 'Archive end-of-directory metadata was not found.',
  split: 'Split ZIP archives are not supported for database restore.',
  split_zip64: 'Split ZIP64 archives are not supported for database restore.',
  zip64_end: 'Archive ZIP64 end-of-directory metadata was invalid.',
  unreadable: 'Archive metadata was truncated.',
};

/** The names of the 64-bit fields in this module's refusals. Any other is an entry's size. */
const FIELD_NAMES: Readonly<Record<string, string>> = {
  'ZIP64 directory offset': 'ZIP64 directory offset',
  'ZIP64 disk entry count': 'entries on disk',
  'ZIP64 total entry count': 'entry count',
  'ZIP64 central directory size': 'central-directory size',
  'ZIP64 central directory offset': 'central-directory offset',
};

/**
 * Lists the entries in directory order. Refuses an ambiguous archive: every local header must match the central
 * directory, and no entries may overlap.
 */
export function readArchiveDirectory(file: number): ArchiveEntry[] {
  try {
    const directory = findDirectory(file);
    const entries = readRecords(file, directory).map((record) => locateEntry(file, record));
    const overlap = findOverlap(entries, directory.offset);
    if (overlap) throw new Error(`Archive contained overlapping entries: ${overlap.name}`);
    return entries;
  } catch (cause) {
    if (!(cause instanceof ZipFormatError)) throw cause;
    if (cause.fault !== 'too_large') throw new Error(REFUSALS[cause.fault], { cause });
    const field = FIELD_NAMES[cause.label] ?? 'entry size';
    throw new Error(`Archive ${field} exceeds the supported safety range.`, { cause });
  }
}

function findDirectory(file: number): DirectoryLocation {
  // A comment may contain a false end record.
  const end = findEndOfDirectory(file, fstatSync(file).size, { mustEndFile: true });
  const hasMarker = pointsToZip64(end) || [end.disk, end.firstDisk].includes(ZIP64_MARKER_16);
  const zip64 = hasMarker && end.endOffset >= ZIP64_LOCATOR.length ? findZip64Directory(file, end) : null;
  // Without a ZIP64 locator the values are literal, such as exactly 65,535 entries.
  const directory = zip64 ?? singleDiskDirectory(end);
  if (directory.offset + directory.length > directory.endOffset) {
    throw new Error('Archive central-directory metadata declared an unsafe byte range.');
  }
  if (directory.length > ARCHIVE_LIMITS.directoryBytes) {
    throw new Error('Archive central-directory metadata exceeds the configured safety limit.');
  }
  return directory;
}

function readRecords(file: number, { offset, length, count }: DirectoryLocation): DirectoryRecord[] {
  const nextRecord = directoryCursor(file, offset);
  const records: DirectoryRecord[] = [];
  for (let position = offset; position < offset + length; ) {
    const record = nextRecord();
    position = record.nextOffset;
    if (position > offset + length) throw new Error(REFUSALS.unreadable);
    // Some packers pad the extra area, so it is parsed only when it is needed.
    const isZip64 = [record.size, record.compressedSize, record.headerOffset].includes(ZIP64_MARKER_32);
    records.push(isZip64 ? resolveZip64(record) : record);
  }
  if (records.length !== count) throw new Error('Archive entry count did not match its declaration.');
  return records;
}

function locateEntry(
  file: number,
  record: DirectoryRecord,
): ArchiveEntry & { readonly headerOffset: number } {
  const { nameBytes, attributes, method, crc32, size, compressedSize, headerOffset } = record;
  const name = nameBytes.toString();
  // Decoding has replaced any bad bytes, and the file would be unpacked under another name.
  if (!isUtf8(nameBytes)) throw new Error(`Archive entry has a name that is not UTF-8: ${name}`);
  const header = readLocalHeader(file, headerOffset);
  if (header?.method !== method || !header.nameBytes.equals(nameBytes)) {
    throw new Error(`Archive entry did not match the central directory: ${name}`);
  }
  const isUnixLink = ((attributes >>> 16) & 0xf000) === 0xa000;
  const isWindowsLink = (attributes & 0x400) !== 0;
  return {
    name,
    isFolder: /[/\\]$/.test(name),
    isEncrypted: (record.flags & FLAG.encrypted) !== 0,
    isLink: isUnixLink || isWindowsLink,
    method,
    crc32,
    size,
    compressedSize,
    headerOffset,
    dataOffset: header.dataOffset,
  };
}
