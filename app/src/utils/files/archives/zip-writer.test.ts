/*
 * Builds real archives in temporary folders and checks them by reading them back. Each test passes
 * a filling function to one helper, which finishes the archive, lists its directory and returns an
 * open reader that the test must close. A lowered ZIP64 threshold lets a few kilobytes reach the
 * code for huge archives.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noArchivers } from '../../../../../tests/lacking.ts';
import { deflating, storing } from './entry-encoders.ts';
import { readArchiveDirectory } from './read-directory.ts';
import { closeZipReader, consumeZipEntry, openZipReader } from './zip-reader.ts';
import { createZipWriter, type NewFile, type ZipWriter } from './zip-writer.ts';

/**
 * Months count from zero, so this is 5 March. The even second survives the format's two-second
 * steps.
 */
const modified = new Date(2024, 2, 5, 9, 7, 2);

const fileOf = (name: string, bytes: Buffer, time = modified): NewFile => ({
  name,
  modified: time,
  size: bytes.length,
  read: async (take) => take(bytes),
});

/** Writes an archive, and has two other programs and both of our readers accept it. */
async function write(fill: (writer: ZipWriter) => unknown, zip64From?: number) {
  const path = join(fs.mkdtempSync(join(tmpdir(), 'writer-')), 'a.zip');
  // The directory is read back through this same descriptor, hence the "+"; "x" fails if the file
  // already exists.
  const file = fs.openSync(path, 'wx+');
  const writer = createZipWriter(file, zip64From);
  await fill(writer);
  writer.finish();
  const entries = readArchiveDirectory(file);
  fs.closeSync(file);
  if (!noArchivers) {
    execFileSync('unzip', ['-tqq', path]);
    assert.doesNotMatch(execFileSync('7z', ['t', path], { encoding: 'utf8' }), /warning/i);
  }
  return { path, entries, reader: openZipReader(path) };
}

test('names are marked as UTF-8, and times are kept as far as the format has them', {
  skip: noArchivers,
}, async () => {
  const { path, reader } = await write(async (writer) => {
    await writer.addFile(fileOf('FALL-Ü-7.pdf', Buffer.from('a')), storing);
    await writer.addFile(fileOf('old', Buffer.from('b'), new Date(0)), storing);
  });
  assert.equal(reader.entries.get('FALL-Ü-7.pdf')?.flags, 0x800);
  closeZipReader(reader);
  // `new Date(0)` lies before 1980, so the writer stores midnight of 1 January 1980 instead. The
  // `s` flag lets `.*` span the two lines of the listing.
  assert.match(
    execFileSync('unzip', ['-ZT', path], { encoding: 'utf8' }),
    /20240305\.090702.*19800101\.000000/s,
  );
});

test('sizes and offsets past the 32-bit limit go into ZIP64 records, each on its own or together', async () => {
  // With the limit at 4000, entry 0 has large sizes at offset 0, entry 1 has only a large offset,
  // and entries 2 and 3 have both. Only the zeros shrink, so the others are written again with
  // method 0.
  const contents = [randomBytes(5000), Buffer.from('small'), Buffer.alloc(5000), randomBytes(5000)];
  const { entries, reader } = await write(async (writer) => {
    for (const [index, bytes] of contents.entries())
      await writer.addFile(fileOf(`${index}`, bytes), deflating);
  }, 4000);
  assert.deepEqual(
    entries.map(({ method }) => method),
    [0, 0, 8, 0],
  );
  for (const [index, bytes] of contents.entries()) {
    assert.deepEqual((await consumeZipEntry(reader, `${index}`, { collect: true }))?.buffer, bytes);
  }
  closeZipReader(reader);
});

test('65,535 entries are counted in a ZIP64 record, since that number is the marker', async () => {
  const { reader } = await write((writer) => {
    // The names differ, so the reader's map holds one entry for each folder.
    for (let number = 0; number < 0xffff; number++) writer.addFolder({ name: `${number}`, modified });
  });
  assert.equal(reader.entries.size, 0xffff);
  closeZipReader(reader);
});
