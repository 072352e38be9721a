/** Reads a ZIP or ZIP64 archive through byte ranges of the chosen file, so that it is never loaded whole. */
import { QelError } from '../src/shared/errors.ts';
import { mayHideEntry } from '../src/shared/packages/hidden-entries.ts';
import { normalizePath, packagePathKey } from '../src/shared/packages/manifest-rules.ts';
import { UNREADABLE_ZIP_MESSAGE } from './long-paths.ts';

export interface VerifierZipEntry {
  /** As stored. Ends with "/" for a folder. */
  readonly name: string;
  /**
   * Length of the stored name in bytes, which can exceed its length in characters: "ä" takes two
   * in UTF-8. It sizes the read of the local header.
   */
  readonly nameBytes: number;
  readonly method: number;
  readonly compSize: number;
  readonly uncompSize: number;
  /**
   * Where the local header begins. The data starts further on, at a place that only that header
   * reveals.
   */
  readonly localOff: number;
}

interface Directory {
  readonly count: number;
  readonly size: number;
  readonly offset: number;
}

/** The code of errors whose message is complete advice. */
export const ZIP_ADVICE = 'ZIP_ADVICE';

const MAX_ZIP_ENTRIES = 100_000;
const MAX_ZIP_CENTRAL_DIRECTORY_BYTES = 64 * 1024 * 1024;
/**
 * Covers an end record of 22 bytes followed by the longest comment that a 16-bit length allows, 22
 * + 65,535 = 65,557 bytes.
 */
const END_SEARCH_BYTES = 65_558;
const SIGNATURE = {
  end: 0x06054b50,
  locator: 0x07064b50,
  zip64End: 0x06064b50,
  entry: 0x02014b50,
  local: 0x04034b50,
};
/**
 * The fixed part of each record, in bytes. Names, extra fields and comments come on top.
 */
const LENGTH = { end: 22, locator: 20, zip64End: 56, entry: 46, local: 30 };
const METHOD = { stored: 0, deflated: 8, winZipAes: 99 };
const ENCRYPTED_FLAG = 1;
const ZIP64_EXTRA_ID = 1;
/** In a 32-bit field: the value stands in a ZIP64 record. */
const IN_ZIP64 = 0xffffffff;

const ENCRYPTED_MESSAGE =
  'This QEL export ZIP is AES-256 encrypted. Extract it with 7-Zip or another AES-compatible archive tool, open verify_integrity.html from the extracted package, and choose Verify Extracted Folder.';

/**
 * ZIP stores numbers with the low byte first, hence the true.
 */
const u16 = (view: DataView, at: number): number => view.getUint16(at, true);
const u32 = (view: DataView, at: number): number => view.getUint32(at, true);

/**
 * Above 2^53 - 1 a Number can no longer hold each integer exactly, so a larger value is refused
 * rather than rounded to a wrong offset.
 */
function u64(view: DataView, at: number, label: string): number {
  const value = Number(view.getBigUint64(at, true));
  if (!Number.isSafeInteger(value)) throw new Error(`ZIP64 ${label} is too large for this verifier.`);
  return value;
}

/**
 * Refuses an empty path, a leading slash or backslash, a drive letter such as "c:", and "." or
 * ".." as a whole segment. "a/../b" is refused, while "a..b" passes. The manifest's paths go
 * through the same test.
 */
export const isUnsafePath = (path: string): boolean =>
  !path ||
  /^([\\/]|[a-z]:)/i.test(path) ||
  normalizePath(path)
    .split('/')
    .some((segment) => segment === '.' || segment === '..');

/**
 * The range is checked first because slice cuts a range that is too long down to the file's end
 * without an error, and the view would be shorter than its caller expects.
 */
async function readBlobRange(file: Blob, start: number, length: number): Promise<DataView> {
  if (start + length > file.size) throw new Error('Invalid ZIP byte range.');
  try {
    return new DataView(await file.slice(start, start + length).arrayBuffer());
  } catch (cause) {
    throw new QelError(ZIP_ADVICE, UNREADABLE_ZIP_MESSAGE, { cause });
  }
}

/** Returns the entries in directory order. */
export async function readZipBlob(file: Blob): Promise<VerifierZipEntry[]> {
  // The three limits that follow come before the read, so the numbers in the archive cannot demand
  // an unbounded amount of memory.
  const { count, size, offset } = await findDirectory(file);
  if (count > MAX_ZIP_ENTRIES) throw new Error('ZIP contains too many entries to verify safely.');
  if (size > MAX_ZIP_CENTRAL_DIRECTORY_BYTES)
    throw new Error('ZIP central directory is too large to verify safely.');
  if (offset + size > file.size) throw new Error('Invalid ZIP central-directory boundary.');
  const directory = await readBlobRange(file, offset, size);
  const entries = new Map<string, VerifierZipEntry>();
  let at = 0;
  // Each pass adds one entry or throws, as duplicates are refused. A count that is too high runs
  // into the end of the directory and fails there.
  while (entries.size < count) {
    const { entry, next } = readDirectoryRecord(directory, at);
    if (isUnsafePath(entry.name)) throw new Error('ZIP contains an unsafe entry path.');
    // Without its closing slash, a folder "data/" gets the same key as a file "data", and the two
    // count as duplicates.
    const key = packagePathKey(entry.name).replace(/\/$/, '');
    if (entries.has(key)) throw new Error('ZIP contains duplicate entry paths.');
    entries.set(key, entry);
    at = next;
  }
  // Archive tools read on past a lowered entry count or size, and would extract files that were never checked.
  if (at !== size || (await hasDirectoryRecordAt(file, offset + size))) {
    throw new Error('ZIP central directory size does not match its entries.');
  }
  return [...entries.values()];
}

/**
 * The end record or its ZIP64 form normally follows the directory, so four bytes can be read. If
 * the file ends sooner, the range check throws.
 */
const hasDirectoryRecordAt = async (file: Blob, offset: number): Promise<boolean> =>
  u32(await readBlobRange(file, offset, 4), 0) === SIGNATURE.entry;

async function findDirectory(file: Blob): Promise<Directory> {
  if (file.size < LENGTH.end) throw new Error('Not a valid ZIP file.');
  const tailStart = Math.max(file.size - END_SEARCH_BYTES, 0);
  const tail = await readBlobRange(file, tailStart, file.size - tailStart);
  // Searches backwards from the last place where a whole end record fits. An archive without a
  // comment matches at once.
  let at = tail.byteLength - LENGTH.end;
  while (at >= 0 && u32(tail, at) !== SIGNATURE.end) at--;
  if (at < 0) throw new Error('Not a valid ZIP file (EOCD not found).');
  const directory = { count: u16(tail, at + 10), size: u32(tail, at + 12), offset: u32(tail, at + 16) };
  const isZip64 = directory.count === 0xffff || directory.size === IN_ZIP64 || directory.offset === IN_ZIP64;
  // The position in the tail becomes one in the file: in a file of 100,000 bytes, the tail starts
  // at 34,442, and a record at 65,536 stands at 99,978.
  return isZip64 ? findZip64Directory(file, tailStart + at) : directory;
}

/**
 * The locator stands directly before the ordinary end record and gives the offset of the ZIP64 end
 * record, which holds the directory's real count, size and offset.
 */
async function findZip64Directory(file: Blob, endOffset: number): Promise<Directory> {
  const multiDisk = () => new Error('Multi-disk ZIP64 packages are not supported.');
  const locatorOffset = endOffset - LENGTH.locator;
  const locator = locatorOffset < 0 ? null : await readBlobRange(file, locatorOffset, LENGTH.locator);
  if (!locator || u32(locator, 0) !== SIGNATURE.locator)
    throw new Error('Invalid ZIP64 file (locator not found).');
  if (u32(locator, 4) !== 0 || u32(locator, 16) !== 1) throw multiDisk();
  const end = await readBlobRange(file, u64(locator, 8, 'EOCD offset'), LENGTH.zip64End);
  if (u32(end, 0) !== SIGNATURE.zip64End) throw new Error('Invalid ZIP64 file (EOCD record not found).');
  if (u32(end, 16) !== 0 || u32(end, 20) !== 0) throw multiDisk();
  return {
    count: u64(end, 32, 'entry count'),
    size: u64(end, 40, 'central-directory size'),
    offset: u64(end, 48, 'central-directory offset'),
  };
}

/**
 * Reads the record at the given position and returns where the next one starts. With a name of 8
 * bytes, 20 extra bytes and no comment, that is 46 + 8 + 20 = 74 bytes on.
 */
function readDirectoryRecord(directory: DataView, at: number): { entry: VerifierZipEntry; next: number } {
  if (at + LENGTH.entry > directory.byteLength || u32(directory, at) !== SIGNATURE.entry) {
    throw new Error('Invalid ZIP central directory.');
  }
  const method = u16(directory, at + 10);
  // A single encrypted entry refuses the whole archive, with advice in place of a format error.
  if (u16(directory, at + 8) & ENCRYPTED_FLAG || method === METHOD.winZipAes) {
    throw new QelError(ZIP_ADVICE, ENCRYPTED_MESSAGE);
  }
  const nameBytes = u16(directory, at + 28);
  const nameStart = at + LENGTH.entry;
  const extraStart = nameStart + nameBytes;
  const extraEnd = extraStart + u16(directory, at + 30);
  const next = extraEnd + u16(directory, at + 32);
  if (next > directory.byteLength) throw new Error('Invalid ZIP central-directory entry length.');

  // The slice is a copy whose buffer starts at the extra field. findZip64Block counts its offsets
  // from the start of that buffer, so a view into the middle of the directory would not do.
  const zip64 = findZip64Block(new DataView(directory.buffer.slice(extraStart, extraEnd)));
  let zip64Position = 0;
  // Takes the next 8 bytes of the ZIP64 block only if the 32-bit field holds the marker, so the
  // order of the calls matters. If uncompSize fits its field and the other two do not, compSize is
  // at 0 and localOff at 8.
  function readField(offset: number, label: string): number {
    const value = u32(directory, at + offset);
    if (value !== IN_ZIP64) return value;
    if (!zip64) throw new Error('ZIP64 entry metadata is missing.');
    zip64Position += 8;
    if (zip64Position > zip64.byteLength) throw new Error('Invalid ZIP64 entry metadata.');
    return u64(zip64, zip64Position - 8, label);
  }
  // The ZIP64 block holds its values in this order.
  const uncompSize = readField(24, 'uncompSize');
  const compSize = readField(20, 'compSize');
  const localOff = readField(42, 'localOff');
  const name = new TextDecoder().decode(new Uint8Array(directory.buffer.slice(nameStart, extraStart)));
  return { entry: { name, nameBytes, method, compSize, uncompSize, localOff }, next };
}

/**
 * The extra field is a row of blocks, each with a 2-byte id, a 2-byte size and that many bytes of
 * data. The size leaves out the 4 bytes of the head, so they are added at each step.
 */
function findZip64Block(extra: DataView): DataView | null {
  for (let at = 0; at + 4 <= extra.byteLength; ) {
    const size = u16(extra, at + 2);
    if (at + 4 + size > extra.byteLength) throw new Error('Invalid ZIP central-directory extra field.');
    if (u16(extra, at) === ZIP64_EXTRA_ID) return new DataView(extra.buffer, at + 4, size);
    at += 4 + size;
  }
  return null;
}

const invalidHeader = ({ name }: VerifierZipEntry) => new Error(`Invalid ZIP local header for ${name}.`);

/**
 * The lengths come from the local header itself, as its extra field may differ from the
 * directory's. At offset 100, with a name of 8 bytes and 20 extra bytes, the data starts at 158.
 */
async function readLocalHeader(file: Blob, entry: VerifierZipEntry) {
  const header = await readBlobRange(file, entry.localOff, LENGTH.local + entry.nameBytes);
  if (u32(header, 0) !== SIGNATURE.local) throw invalidHeader(entry);
  return { header, start: entry.localOff + LENGTH.local + u16(header, 26) + u16(header, 28) };
}

/** Whether the archive may hold an entry that its directory leaves out. */
export async function hidesEntry(file: Blob, entries: readonly VerifierZipEntry[]): Promise<boolean> {
  const { offset } = await findDirectory(file);
  return mayHideEntry(entries, offset, async (entry) => (await readLocalHeader(file, entry)).start);
}

/** Returns the entry's decompressed content. */
export async function openZipEntry(file: Blob, entry: VerifierZipEntry): Promise<ReadableStream<Uint8Array>> {
  const { name, nameBytes, method, compSize } = entry;
  const { header, start } = await readLocalHeader(file, entry);
  if (start + compSize > file.size) throw new Error(`Invalid ZIP entry boundary for ${name}.`);
  // Some archive tools extract a file under the name and method of its local header.
  const localName = new TextDecoder().decode(header.buffer.slice(LENGTH.local));
  // The header was read with room for nameBytes, so localName is the complete name only if both
  // lengths agree.
  const isSameName = u16(header, 26) === nameBytes && normalizePath(localName) === normalizePath(name);
  if (!isSameName || u16(header, 8) !== method) throw invalidHeader(entry);
  // Slicing a Blob reads nothing yet. The bytes are fetched as the stream is consumed.
  const data = file.slice(start, start + compSize);
  if (method === METHOD.stored) return data.stream();
  if (method !== METHOD.deflated) throw new Error(`Unsupported compression method ${method}.`);
  try {
    // ZIP holds bare deflate data without a zlib header. A browser that lacks this format throws
    // at once in the constructor and gets the advice below, whereas damaged data fails later,
    // while the stream is read.
    return data.stream().pipeThrough(new DecompressionStream('deflate-raw'));
  } catch {
    throw new Error(
      'This browser cannot read ZIP compression directly. Extract the package and use Verify Extracted Folder instead.',
    );
  }
}
