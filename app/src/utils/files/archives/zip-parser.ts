/**
 * The one parser of ZIP records. It checks only what makes a record readable. Its two users add their own rules:
 * `read-directory.ts` for archives that are unpacked, `zip-reader.ts` for packages that are verified.
 */
import { readSync } from 'node:fs';
import {
  DIRECTORY_RECORD,
  END_OF_DIRECTORY,
  EXTRA_ID,
  LOCAL_HEADER,
  ZIP64_END_OF_DIRECTORY,
  ZIP64_LOCATOR,
  ZIP64_MARKER_16,
  ZIP64_MARKER_32,
} from './zip-format.ts';

export type ZipFault = 'no_end' | 'split' | 'split_zip64' | 'zip64_end' | 'too_large' | 'unreadable';

/** `fault` and `label` let a caller word the refusal in its own terms. */
export class ZipFormatError extends Error {
  readonly fault: ZipFault;
  /** The field concerned, such as "ZIP64 compressed size". */
  readonly label: string;

  constructor(fault: ZipFault, message: string, label = '') {
    super(message);
    this.fault = fault;
    this.label = label;
  }
}

export interface DirectoryLocation {
  readonly offset: number;
  readonly length: number;
  readonly count: number;
  /** Where the record that gave these values begins. */
  readonly endOffset: number;
}

export interface EndOfDirectory extends DirectoryLocation {
  readonly disk: number;
  readonly firstDisk: number;
  readonly countHere: number;
}

/** What a local header and a directory record both hold. */
export interface ZipHeader {
  readonly nameBytes: Buffer;
  readonly extra: Buffer;
  readonly flags: number;
  readonly method: number;
}

/** Sizes, offset and disk may be ZIP64 markers until `resolveZip64` has replaced them. */
export interface DirectoryRecord extends ZipHeader {
  readonly crc32: number;
  readonly attributes: number;
  readonly size: number;
  readonly compressedSize: number;
  readonly headerOffset: number;
  readonly disk: number;
  /** Where the next record begins. */
  readonly nextOffset: number;
}

const MAX_COMMENT_BYTES = 0xffff;
const WINDOW_BYTES = 256 * 1024;

const splitArchive = () => new ZipFormatError('split', 'Multi-disk ZIP archives are not supported.');
const unreadable = (message: string) => new ZipFormatError('unreadable', message);

/** Returns fewer bytes at the end of the file. */
function readChunk(file: number, position: number, length: number): Buffer {
  if (!Number.isSafeInteger(position) || position < 0) throw unreadable('Invalid ZIP read range.');
  const bytes = Buffer.allocUnsafe(length);
  return length ? bytes.subarray(0, readSync(file, bytes, 0, length, position)) : bytes;
}

const isRecord = (bytes: Buffer, { signature, length }: typeof LOCAL_HEADER): boolean =>
  bytes.length >= length && bytes.readUInt32LE(0) === signature;

function u64(bytes: Buffer, offset: number, label: string): number {
  if (offset + 8 > bytes.length) throw unreadable(`${label} is truncated.`);
  const value = bytes.readBigUInt64LE(offset);
  if (value <= Number.MAX_SAFE_INTEGER) return Number(value);
  throw new ZipFormatError('too_large', `${label} exceeds the supported safe integer range.`, label);
}

/** Finds the end record nearest the end. With `mustEndFile`, its comment has to reach exactly to the file's end. */
export function findEndOfDirectory(file: number, size: number, { mustEndFile = false } = {}): EndOfDirectory {
  const start = Math.max(0, size - END_OF_DIRECTORY.length - MAX_COMMENT_BYTES - 1);
  const tail = readChunk(file, start, size - start);
  for (let at = tail.length - END_OF_DIRECTORY.length; at >= 0; at--) {
    if (tail.readUInt32LE(at) !== END_OF_DIRECTORY.signature) continue;
    if (mustEndFile && at + END_OF_DIRECTORY.length + tail.readUInt16LE(at + 20) !== tail.length) continue;
    return {
      disk: tail.readUInt16LE(at + 4),
      firstDisk: tail.readUInt16LE(at + 6),
      countHere: tail.readUInt16LE(at + 8),
      count: tail.readUInt16LE(at + 10),
      length: tail.readUInt32LE(at + 12),
      offset: tail.readUInt32LE(at + 16),
      endOffset: start + at,
    };
  }
  throw new ZipFormatError('no_end', 'Not a valid ZIP file (EOCD not found).');
}

export const pointsToZip64 = ({ countHere, count, length, offset }: EndOfDirectory): boolean =>
  [countHere, count].includes(ZIP64_MARKER_16) || [length, offset].includes(ZIP64_MARKER_32);

/** Takes the end record's values literally. */
export function singleDiskDirectory(end: EndOfDirectory): DirectoryLocation {
  if (end.disk || end.firstDisk || end.countHere !== end.count) throw splitArchive();
  return end;
}

/** Returns null if no ZIP64 locator stands before the end record. */
export function findZip64Directory(file: number, end: EndOfDirectory): DirectoryLocation | null {
  const locator = readChunk(file, end.endOffset - ZIP64_LOCATOR.length, ZIP64_LOCATOR.length);
  if (!isRecord(locator, ZIP64_LOCATOR)) return null;
  const split = () => new ZipFormatError('split_zip64', 'Multi-disk ZIP64 archives are not supported.');
  if (locator.readUInt32LE(4) !== 0 || locator.readUInt32LE(16) !== 1) throw split();
  const endOffset = u64(locator, 8, 'ZIP64 directory offset');
  const record = readChunk(file, endOffset, ZIP64_END_OF_DIRECTORY.length);
  if (!isRecord(record, ZIP64_END_OF_DIRECTORY)) {
    throw new ZipFormatError('zip64_end', 'ZIP64 end-of-central-directory record is missing or truncated.');
  }
  if (record.readUInt32LE(16) !== 0 || record.readUInt32LE(20) !== 0) throw split();
  const count = u64(record, 24, 'ZIP64 disk entry count');
  if (u64(record, 32, 'ZIP64 total entry count') !== count) throw split();
  const length = u64(record, 40, 'ZIP64 central directory size');
  return { offset: u64(record, 48, 'ZIP64 central directory offset'), length, count, endOffset };
}

/** Returns a function that reads the next directory record at each call, through a window of the file. */
export function directoryCursor(file: number, offset: number): () => DirectoryRecord {
  let [position, number, windowStart] = [offset, 0, offset];
  let window: Buffer = Buffer.alloc(0);
  const truncated = () => unreadable(`ZIP central directory is truncated at entry ${number}.`);

  function take(length: number): Buffer {
    if (position + length > windowStart + window.length) {
      [window, windowStart] = [readChunk(file, position, WINDOW_BYTES), position];
      if (window.length < length) throw truncated();
    }
    position += length;
    return window.subarray(position - length - windowStart, position - windowStart);
  }

  return () => {
    number += 1;
    const fixed = take(DIRECTORY_RECORD.length);
    if (!isRecord(fixed, DIRECTORY_RECORD)) throw truncated();
    const [nameBytes, extra] = [take(fixed.readUInt16LE(28)), take(fixed.readUInt16LE(30))];
    position += fixed.readUInt16LE(32); // Skips the entry's comment.
    return {
      nameBytes,
      extra,
      flags: fixed.readUInt16LE(8),
      method: fixed.readUInt16LE(10),
      crc32: fixed.readUInt32LE(16),
      compressedSize: fixed.readUInt32LE(20),
      size: fixed.readUInt32LE(24),
      disk: fixed.readUInt16LE(34),
      attributes: fixed.readUInt32LE(38),
      headerOffset: fixed.readUInt32LE(42),
      nextOffset: position,
    };
  };
}

export const hasDirectoryRecordAt = (file: number, offset: number): boolean =>
  isRecord(readChunk(file, offset, DIRECTORY_RECORD.length), DIRECTORY_RECORD);

/** The data of every block with this id in an extra area. */
export function findExtraBlocks(extra: Buffer, id: number): Buffer[] {
  const blocks: Buffer[] = [];
  for (let at = 0; at + 4 <= extra.length; ) {
    const end = at + 4 + extra.readUInt16LE(at + 2);
    if (end > extra.length) throw unreadable('Malformed ZIP extra field.');
    if (extra.readUInt16LE(at) === id) blocks.push(extra.subarray(at + 4, end));
    at = end;
  }
  return blocks;
}

/** Replaces the record's ZIP64 markers. The block holds only the marked values, in a fixed order. */
export function resolveZip64(record: DirectoryRecord): DirectoryRecord {
  const block = findExtraBlocks(record.extra, EXTRA_ID.zip64).at(-1);
  let at = 0;
  function resolve(value: number, label: string): number {
    if (value !== ZIP64_MARKER_32) return value;
    if (!block) throw unreadable(`${label} requires a ZIP64 extra field.`);
    at += 8;
    return u64(block, at - 8, label);
  }
  const size = resolve(record.size, 'ZIP64 uncompressed size');
  const compressedSize = resolve(record.compressedSize, 'ZIP64 compressed size');
  const headerOffset = resolve(record.headerOffset, 'ZIP64 local header offset');
  let { disk } = record;
  if (disk === ZIP64_MARKER_16) {
    if (!block || at + 4 > block.length) throw unreadable('ZIP64 disk number is truncated.');
    disk = block.readUInt32LE(at);
  }
  if (disk) throw splitArchive();
  return { ...record, size, compressedSize, headerOffset, disk };
}

/** Returns null if no local header stands at the offset. */
export function readLocalHeader(
  file: number,
  offset: number,
): (ZipHeader & { readonly dataOffset: number }) | null {
  const fixed = readChunk(file, offset, LOCAL_HEADER.length);
  if (!isRecord(fixed, LOCAL_HEADER)) return null;
  const [nameLength, extraLength] = [fixed.readUInt16LE(26), fixed.readUInt16LE(28)];
  const rest = readChunk(file, offset + LOCAL_HEADER.length, nameLength + extraLength);
  return {
    nameBytes: rest.subarray(0, nameLength),
    extra: rest.subarray(nameLength),
    flags: fixed.readUInt16LE(6),
    method: fixed.readUInt16LE(8),
    dataOffset: offset + LOCAL_HEADER.length + nameLength + extraLength,
  };
}

interface EntryRange {
  readonly name: string;
  readonly headerOffset: number;
  readonly dataOffset: number;
  readonly compressedSize: number;
}

/** Names the first entry that runs into a later one, or without `later` into the central directory. */
export function findOverlap(
  entries: readonly EntryRange[],
  directoryOffset: number,
): { readonly name: string; readonly later?: string } | null {
  let earlier = { name: '', end: 0 };
  for (const entry of [...entries].sort((one, other) => one.headerOffset - other.headerOffset)) {
    const { name } = entry;
    const end = entry.dataOffset + entry.compressedSize;
    if (end > directoryOffset) return { name };
    if (entry.headerOffset < earlier.end) return { name: earlier.name, later: name };
    earlier = { name, end };
  }
  return null;
}
