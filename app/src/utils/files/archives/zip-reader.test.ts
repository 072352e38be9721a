/*
 * Runs the ZIP reader and the AES decryption against files on disk. The archives are mostly built
 * in memory, with one broken detail per refusal, then written to a temporary folder and opened as
 * a package would be. A table covers the refusals by message, and the later tests cover what a
 * read tolerates, what stops it, and an encrypted archive written by 7-Zip.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { noArchivers } from '../../../../../tests/lacking.ts';
import { archiveOf, type Entry, numbers, writeEntry } from './test-archive.ts';
import { decryptWinZipAesStoreEntry, type EncryptedEntry } from './winzip-aes.ts';
import {
  assertQelEncryptedEntryProfile,
  closeZipReader,
  collectLocalEntryInfo,
  consumeZipEntry,
  type EntryReadOptions,
  getLocalEntryDataInfo,
  openZipReader,
  type ZipReader,
} from './zip-reader.ts';

const folder = fs.mkdtempSync(join(tmpdir(), 'reader-'));
const sha256 = (bytes: Buffer | string) => createHash('sha256').update(bytes).digest('hex');

/**
 * Every call overwrites the same `a.zip`, so calls must follow one another, never overlap. Being
 * async, it turns an exception from `openZipReader` into a rejection, which `assert.rejects` can
 * match.
 */
async function withArchive<Result>(archive: Buffer, use: (reader: ZipReader) => Promise<Result>) {
  fs.writeFileSync(join(folder, 'a.zip'), archive);
  const reader = openZipReader(join(folder, 'a.zip'));
  return use(reader).finally(() => closeZipReader(reader));
}

/** Makes every check of the reader, then reads the entry "a". */
const read = (archive: Buffer, options?: EntryReadOptions) =>
  withArchive(archive, async (reader) => {
    // Overlaps and mismatched local headers are found only here, so this has to precede the read.
    collectLocalEntryInfo(reader);
    for (const entry of reader.entries.values()) {
      // `consumeZipEntry` refuses method 99 whatever its details, so the profile's own messages
      // can only come from this check.
      if (entry.method === 99) assertQelEncryptedEntryProfile(entry, getLocalEntryDataInfo(reader, entry));
    }
    return consumeZipEntry(reader, 'a', options);
  });

const one = (entry: Partial<Entry>) => archiveOf([{ name: 'a', ...entry }]);
/**
 * Marks the size as ZIP64 and puts the real one in the extra area, low word first. `zip64(4, 0)`
 * means 4 and `zip64(0, 2 ** 21)` means 2^53, one above the largest safe integer. A single word
 * gives 4 of the 8 bytes needed.
 */
const zip64 = (...words: number[]) => ({
  size: 0xffffffff,
  extra: Buffer.concat([numbers(2, 1, 4 * words.length), numbers(4, ...words)]),
});
/**
 * The defaults are the accepted profile, so a row that changes one argument is refused for that
 * alone.
 */
const aesBlock = (version = 2, strength = 3, method = 0) =>
  Buffer.from([0x01, 0x99, 7, 0, version, 0, 0x41, 0x45, strength, method, 0]);
const encrypted = (extra: Buffer, flags = 1) => one({ method: 99, flags, extra });

describe('a package is refused', () => {
  const inner = { name: 'b' };
  // Byte positions in the rows count from the first local header: 30 fixed bytes and a one-byte
  // name put the data at 31. Flags start at byte 6, where 9 keeps the encryption bit set, so only
  // the comparison of both headers can fail.
  const rows: [what: string, archive: Buffer, message: RegExp][] = [
    ['that is no archive', Buffer.from('text'), /EOCD not found/],
    ['that is one of several', archiveOf([inner], { disk: 1 }), /^Multi-disk ZIP archives/],
    ['whose ZIP64 records are missing', archiveOf([inner], { count: 0xffff }), /locator is missing/],
    ['with fewer entries than it says', archiveOf([inner], { count: 2 }), /truncated at entry 2/],
    ['with more entries than it says', archiveOf([inner], { count: 0 }), /size does not match its entries/],
    ['that lacks its beginning', one({}).subarray(30), /^ZIP central directory exceeds/],
    ['with a drive', one({ name: 'c:a' }), /^Unsafe ZIP entry path: c:a$/],
    ['with a path that climbs out', one({ name: 'a\\..\\b' }), /^Unsafe ZIP entry path/],
    ['with one file twice', archiveOf([{ name: 'a//b' }, { name: 'A\\B' }]), /^Duplicate .*: A\/B$/],
    ['with a size marker and no size', one({ size: 0xffffffff }), /uncompressed size requires a ZIP64/],
    ['with half a size', one(zip64(4)), /uncompressed size is truncated/],
    ['with a size of 2^53', one(zip64(0, 2 ** 21)), /exceeds the supported safe integer range/],
    ['with a broken extra area', one({ extra: numbers(2, 7, 1) }), /^Malformed ZIP extra/],
    ['with two names for one entry', one({ ownName: 'A' }), /^Local ZIP header does not match/],
    [
      'whose entries share their bytes',
      archiveOf([
        { name: 'a', method: 0, data: writeEntry(inner, 0).bytes },
        { ...inner, offset: 31 },
      ]),
      /^ZIP entries overlap: a and b$/,
    ],
    ['with a foreign compression', one({ method: 12 }), /compression method 12 for a/],
    ['with more than it says', one({ data: Buffer.alloc(2 ** 23), size: 3 }), /expands beyond its declared/],
    ['with less than it says', one({ method: 0, size: 5 }), /size does not match the central directory: a$/],
    ['with damaged deflate data', one({}).fill(0xff, 31, 33), /invalid block type/],
    ['with AES but no encryption flag', encrypted(aesBlock(), 0), /missing its encryption flag/],
    ['with AE-1', encrypted(aesBlock(1)), /^Unsupported encrypted ZIP profile/],
    ['with AES-128', encrypted(aesBlock(2, 1)), /^Unsupported encrypted ZIP profile/],
    ['with AES over deflate', encrypted(aesBlock(2, 3, 8)), /^Unsupported encrypted ZIP profile/],
    ['with two AES blocks', encrypted(Buffer.concat([aesBlock(), aesBlock()])), /^Duplicate WinZip AES/],
    ['with other flags in a local header', encrypted(aesBlock()).fill(9, 6, 7), /^Local encrypted ZIP meta/],
  ];
  for (const [what, archive, message] of rows) test(what, () => assert.rejects(read(archive), { message }));
});

test('a wrong CRC, trailing bytes and a failing progress report do not stop a read; a limit and a cancel do', async () => {
  // The three extra bytes follow the end record, which the reader looks for without `mustEndFile`.
  const archive = Buffer.concat([one({ sum: 1, ...zip64(4, 0) }), Buffer.alloc(3)]);
  const digest = await read(archive, { onBytes: () => assert.fail() });
  assert.deepEqual(digest, { buffer: null, hash: sha256('data'), sizeBytes: 4 });
  assert.equal(await read(one({ name: 'A' })), null);
  // The limit becomes min(3, 4) = 3, and the first chunk of 4 bytes already passes it.
  await assert.rejects(read(archive, { maxOutputBytes: 3 }), /expands beyond its declared size/);
  const cancel = new AbortController();
  // Cancels during the first report, which is noticed when the next chunk arrives. Chunks hold at
  // most 1 MiB, so 4 MiB guarantee a next one.
  const onBytes = () => cancel.abort(new Error('Stopped.'));
  await assert.rejects(
    read(one({ data: randomBytes(2 ** 22) }), { signal: cancel.signal, onBytes }),
    /Stopped/,
  );
});

test('an AES entry that 7-Zip wrote is decrypted, unless the password or a byte is wrong', {
  skip: noArchivers,
}, async () => {
  // Gives two full chunks and one of 3 bytes, too short for the XOR by words.
  const content = randomBytes(2 ** 21 + 3);
  fs.writeFileSync(join(folder, 'a'), content);
  // `-mx=0` stores the content, as the decryption demands that the encrypted and plain sizes
  // agree.
  execFileSync('7z', ['a', '-tzip', '-mem=AES256', '-mx=0', '-psecret', 'aes.zip', 'a'], { cwd: folder });
  const archive = fs.readFileSync(join(folder, 'aes.zip'));
  const decrypt = (bytes: Buffer, change: Partial<EncryptedEntry> = {}) =>
    withArchive(bytes, async (reader) => {
      const entry = reader.entries.get('a') ?? assert.fail();
      const { dataOffset, compSize: compressedSize } = getLocalEntryDataInfo(reader, entry);
      const place = { fd: reader.fd, dataOffset, compressedSize, uncompressedSize: entry.uncompSize };
      return decryptWinZipAesStoreEntry({ ...place, password: 'secret', ...change });
    });

  assert.equal((await decrypt(archive)).hash, sha256(content));
  // The verifier has just two bytes, so about one wrong password in 65,536 gets past it and fails
  // at the authentication code instead.
  await assert.rejects(decrypt(archive, { password: 'other' }), /Invalid password|authentication failed/);
  // Damages a copy, since the cases below still need the intact archive.
  await assert.rejects(decrypt(Buffer.from(archive).fill(0, 500, 520)), /authentication failed/);
  await assert.rejects(decrypt(archive, { maxOutputBytes: content.length - 1 }), /supported size limit/);
  // Here the sizes disagree. In the case after it they agree, as 28 bytes are salt, verifier and
  // code, but the file ends before the code can be read.
  await assert.rejects(decrypt(archive, { uncompressedSize: 5 }), /STORE profile/);
  await assert.rejects(
    decrypt(archive, { compressedSize: 2 ** 22 + 28, uncompressedSize: 2 ** 22 }),
    /is truncated/,
  );
});
