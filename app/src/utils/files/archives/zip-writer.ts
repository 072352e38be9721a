/** Writes a ZIP into an open, empty file. Names are marked as UTF-8, and ZIP64 records appear only where needed. */
import { ftruncateSync, write, writeSync } from 'node:fs';
import { promisify } from 'node:util';
import { crc32 } from 'node:zlib';
import { QelError } from '../../../shared/errors.ts';
import { type EntryEncoder, storing } from './entry-encoders.ts';
import {
  DIRECTORY_RECORD,
  END_OF_DIRECTORY,
  EXTRA_ID,
  FLAG,
  LOCAL_HEADER,
  ZIP64_END_OF_DIRECTORY,
  ZIP64_LOCATOR,
  ZIP64_MARKER_16,
  ZIP64_MARKER_32,
} from './zip-format.ts';

export interface NewEntry {
  /** With "/" between segments, and without one at the end. */
  readonly name: string;
  readonly modified: Date;
}

export type TakeChunk = (chunk: Uint8Array) => Promise<void> | undefined;

export interface NewFile extends NewEntry {
  readonly size: number;
  /**
   * Passes exactly `size` bytes to `take`, and waits for its promise before the chunk's memory is reused. Called once
   * more if compression has made the entry no smaller.
   */
  read(take: TakeChunk): Promise<unknown>;
}

/** Add one entry at a time, then call `finish`. */
export interface ZipWriter {
  addFolder(folder: NewEntry): void;
  addFile(file: NewFile, encoder: EntryEncoder): Promise<void>;
  finish(): void;
}

interface WrittenEntry extends NewEntry {
  readonly encoder: EntryEncoder;
  readonly headerOffset: number;
  readonly hasZip64Sizes: boolean;
  readonly size: number;
  compressedSize: number;
  checksum: number;
}

const BASE_VERSION = 20;
const ZIP64_VERSION = 45;
/** Made on Unix by version 6.3. With MS-DOS as the origin, `unzip` converts names from its code page. */
const MADE_BY = (3 << 8) | 63;
const FILE_ATTRIBUTES = 0o100644 * 0x10000;
const FOLDER_ATTRIBUTES = 0o040755 * 0x10000 + 0x10;
/** The local header's form is chosen before the data is encoded, and encryption adds a few bytes. */
const ENCODING_MARGIN_BYTES = 1024;
/** For smaller chunks, a call of the thread pool takes longer than the writing. */
const BACKGROUND_BYTES = 256 * 1024;

const writeAsync = promisify(write);

/** Tests lower `zip64From`, the first size or offset that needs ZIP64. */
export function createZipWriter(archive: number, zip64From = ZIP64_MARKER_32): ZipWriter {
  const directory: Buffer[] = [];
  let end = 0;

  function append(bytes: Uint8Array): void {
    writeAt(archive, bytes, end);
    end += bytes.length;
  }

  const startEntry = ({ name, modified }: NewEntry, size: number, encoder: EntryEncoder): WrittenEntry => ({
    name,
    modified,
    encoder,
    size,
    headerOffset: end,
    hasZip64Sizes: size + ENCODING_MARGIN_BYTES >= zip64From,
    compressedSize: 0,
    checksum: 0,
  });

  /** The local header is written after the data, so it holds the real sizes and needs no data descriptor. */
  async function addFile(file: NewFile, encoder: EntryEncoder): Promise<void> {
    const entry = startEntry(file, file.size, encoder);
    end += localHeader(entry).length;
    const dataOffset = end;
    if (encoder.head) append(encoder.head);
    await file.read((chunk) => {
      if (encoder.hasChecksum) entry.checksum = crc32(chunk, entry.checksum);
      const bytes = encoder.update(chunk);
      if (bytes.length < BACKGROUND_BYTES) return void append(bytes);
      end += bytes.length;
      return writeInBackground(archive, bytes, end - bytes.length);
    });
    append(encoder.final());
    entry.compressedSize = end - dataOffset;
    if (encoder.mustShrink && entry.compressedSize >= entry.size) {
      end = entry.headerOffset;
      return addFile(file, storing);
    }
    writeAt(archive, localHeader(entry), entry.headerOffset);
    directory.push(directoryRecord(entry, zip64From));
  }

  return {
    addFile,
    addFolder({ name, modified }) {
      const entry = startEntry({ name: `${name}/`, modified }, 0, storing);
      append(localHeader(entry));
      directory.push(directoryRecord(entry, zip64From));
    },
    finish() {
      const offset = end;
      append(Buffer.concat(directory));
      append(endRecords(directory.length, offset, end - offset, zip64From));
      ftruncateSync(archive, end); // A discarded compressed form may reach further.
    },
  };
}

/** The thread pool writes while the caller hashes the same chunk. */
async function writeInBackground(archive: number, bytes: Uint8Array, position: number): Promise<void> {
  const { bytesWritten } = await writeAsync(archive, bytes, 0, bytes.length, position);
  writeAt(archive, bytes.subarray(bytesWritten), position + bytesWritten);
}

function writeAt(archive: number, bytes: Uint8Array, position: number): void {
  for (let done = 0; done < bytes.length; ) {
    const written = writeSync(archive, bytes, done, bytes.length - done, position + done);
    if (!written) throw new QelError('EIO', 'The archive could not be written.');
    done += written;
  }
}

/** Unsigned numbers of one width, one after another. */
function numbers(width: 2 | 4 | 8, ...values: number[]): Buffer {
  const bytes = Buffer.allocUnsafe(width * values.length);
  for (const [index, value] of values.entries()) {
    if (width === 8) bytes.writeBigUInt64LE(BigInt(value), index * width);
    else bytes.writeUIntLE(value, index * width, width);
  }
  return bytes;
}

/** Local time in steps of two seconds. The format has only the years 1980 to 2107. */
function dosTimeAndDate(time: Date): [time: number, date: number] {
  const year = time.getFullYear() - 1980;
  if (!(year >= 0 && year <= 127)) return [0, (1 << 5) | 1];
  return [
    (time.getHours() << 11) | (time.getMinutes() << 5) | (time.getSeconds() >> 1),
    (year << 9) | ((time.getMonth() + 1) << 5) | time.getDate(),
  ];
}

/** The fields that the local header and the directory record share, and the name and extra area that end both. */
function describe(entry: WrittenEntry, zip64Offset: readonly number[]) {
  const { encoder, hasZip64Sizes, size, compressedSize } = entry;
  const large = [...(hasZip64Sizes ? [size, compressedSize] : []), ...zip64Offset];
  const zip64 = large.length ? [numbers(2, EXTRA_ID.zip64, 8 * large.length), numbers(8, ...large)] : [];
  const name = Buffer.from(entry.name);
  const extra = Buffer.concat([...zip64, ...(encoder.extra ? [encoder.extra] : [])]);
  const version = Math.max(encoder.versionNeeded ?? BASE_VERSION, large.length ? ZIP64_VERSION : 0);
  const flags = FLAG.utf8Name | (encoder.flags ?? 0);
  const fields = [
    numbers(2, version, flags, encoder.method, ...dosTimeAndDate(entry.modified)),
    numbers(
      4,
      entry.checksum,
      ...(hasZip64Sizes ? [ZIP64_MARKER_32, ZIP64_MARKER_32] : [compressedSize, size]),
    ),
    numbers(2, name.length, extra.length),
  ];
  return { fields, name, extra };
}

function localHeader(entry: WrittenEntry): Buffer {
  const { fields, name, extra } = describe(entry, []);
  return Buffer.concat([numbers(4, LOCAL_HEADER.signature), ...fields, name, extra]);
}

function directoryRecord(entry: WrittenEntry, zip64From: number): Buffer {
  const isFar = entry.headerOffset >= zip64From;
  const { fields, name, extra } = describe(entry, isFar ? [entry.headerOffset] : []);
  const attributes = entry.name.endsWith('/') ? FOLDER_ATTRIBUTES : FILE_ATTRIBUTES;
  return Buffer.concat([
    numbers(4, DIRECTORY_RECORD.signature),
    numbers(2, MADE_BY),
    ...fields,
    numbers(2, 0, 0, 0), // Comment length, disk, internal attributes.
    numbers(4, attributes, isFar ? ZIP64_MARKER_32 : entry.headerOffset),
    name,
    extra,
  ]);
}

function endRecords(count: number, offset: number, length: number, zip64From: number): Buffer {
  const needsZip64 = count >= ZIP64_MARKER_16 || Math.max(offset, length) >= zip64From;
  const zip64 = [
    numbers(4, ZIP64_END_OF_DIRECTORY.signature),
    numbers(8, ZIP64_END_OF_DIRECTORY.length - 12), // Counts what follows this field.
    numbers(2, MADE_BY, ZIP64_VERSION),
    numbers(4, 0, 0), // This disk, and the directory's disk.
    numbers(8, count, count, length, offset),
    numbers(4, ZIP64_LOCATOR.signature, 0),
    numbers(8, offset + length),
    numbers(4, 1), // The number of disks.
  ];
  const shortCount = Math.min(count, ZIP64_MARKER_16);
  return Buffer.concat([
    ...(needsZip64 ? zip64 : []),
    numbers(4, END_OF_DIRECTORY.signature),
    numbers(2, 0, 0, shortCount, shortCount),
    numbers(4, ...[length, offset].map((value) => (value >= zip64From ? ZIP64_MARKER_32 : value))),
    numbers(2, 0), // Comment length.
  ]);
}
