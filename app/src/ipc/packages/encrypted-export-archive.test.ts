/*
 * Checks encrypted packaging end to end on real temporary folders: what is packed must come back
 * unchanged through 7-Zip as well as through the app's own verifier. The cipher, the password
 * rules and the photo names are also tested on their own. The refusal table runs each case on a
 * fresh folder and then looks at what is left beside the payload. Tests that need an archiver or
 * symbolic links are skipped where the machine lacks them.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { noArchivers, noFileLinks } from '../../../../tests/lacking.ts';
import { validateExportPackagePassword } from '../../shared/packages/export-password.ts';
import { createEntryCipher } from '../../utils/files/index.ts';
import { verifyZipEntriesAgainstExpected } from '../outputs/entries/verify-zip-entries.ts';
import { hashOf } from '../outputs/originals/test-originals.ts';
import { createEncryptedExportArchive, type EncryptionProgress } from './encrypted-export-archive.ts';
import { entityPhotoExportName } from './entity-photo-name.ts';

/**
 * The outer spaces are deliberate: 7-Zip gets this exact text, so trimming it while packing would
 * make the extraction fail.
 */
const password = ' correct horse ';

/**
 * Each call gets its own root. The upper-case ".ZIP" shows that the suffix check ignores case, and
 * the "Empty" folder must appear in the archive without counting as a file.
 */
function prepare(files: Record<string, Buffer | string>) {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'aes-')));
  const [sourceDir, destZipPath] = [join(root, 'payload'), join(root, 'package.ZIP')];
  fs.mkdirSync(join(sourceDir, 'Empty'), { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    fs.mkdirSync(dirname(join(sourceDir, name)), { recursive: true });
    fs.writeFileSync(join(sourceDir, name), content);
  }
  return { root, request: { sourceDir, destZipPath, password } };
}

test('7-Zip and our own reader both get every byte back', { skip: noArchivers }, async () => {
  // Covers an empty file, names outside ASCII, and a size of 2 MiB plus 7 bytes, which is no
  // multiple of the 16-byte AES block.
  const files = { 'audit/none': '', 'Zoë/証拠.bin': randomBytes(2 * 1024 * 1024 + 7), 'verify.html': 'page' };
  const { root, request } = prepare(files);
  const reports: EncryptionProgress[] = [];
  const { fileCount } = await createEncryptedExportArchive({
    ...request,
    onProgress: (one) => reports.push(one),
  });
  const last = reports.at(-1);
  // The last report must have reached the totals, with the empty file counted as one of the three.
  assert.deepEqual([fileCount, last?.completedFiles, last?.bytesProcessed], [3, 3, last?.totalBytes]);

  // Makes 7-Zip use UTF-8 for names, so that "Zoë/証拠.bin" can be compared.
  const env = { ...process.env, LC_ALL: 'C.UTF-8' };
  const sevenZip = (...args: string[]) =>
    execFileSync('7z', [...args, request.destZipPath], { env, stdio: 'pipe' });
  // `execFileSync` throws on a non-zero exit code, so this fails if the entries can be read
  // without the right password.
  assert.throws(() => sevenZip('t', '-pwrong'));
  sevenZip('x', `-p${password}`, `-o${join(root, 'x')}`);
  const expected = Object.entries(files).map(([relativePath, content]) => {
    assert.equal(hashOf(fs.readFileSync(join(root, 'x', relativePath))), hashOf(content));
    // `length` counts UTF-16 units for a string, which equals the byte count here because the text
    // contents are ASCII.
    return { relativePath, sha256: hashOf(content), sizeBytes: content.length };
  });
  await verifyZipEntriesAgainstExpected(request.destZipPath, expected, { password });
  const order = String(sevenZip('l', '-slt', '-ba')).match(/(?<=^Path = ).*/gm);
  // A folder comes before its files, and case is ignored: plain code order would put "Empty"
  // before "audit".
  assert.deepEqual(order, ['audit', 'audit/none', 'Empty', 'verify.html', 'Zoë', 'Zoë/証拠.bin']);
});

test('the cipher gives the same bytes however a file is cut into chunks', async () => {
  // Both ciphers need the same password and the same 16 bytes, or their output could not be
  // compared.
  const newCipher = () => createEntryCipher(password, Buffer.alloc(16));
  const [whole, cut] = [Buffer.alloc(200_001), Buffer.alloc(200_001)];
  // `crypt` changes the buffer in place, so its result is read from `whole` itself.
  (await newCipher()).crypt(whole);
  const { crypt } = await newCipher();
  // The lengths run 1, 4, 13, 40 and so on, which puts the cuts at 1, 5, 18 and 58, inside AES
  // blocks. `subarray` shares memory with `cut` and shortens the last piece to what is left.
  for (let at = 0, length = 1; at < cut.length; at += length, length = length * 3 + 1) {
    crypt(cut.subarray(at, at + length));
  }
  // Two buffers that were never touched would also be equal, so some byte must have changed.
  assert.ok(cut.equals(whole) && whole.some(Boolean));
});

describe('a refusal or a cancel leaves nothing of its own, and keeps a file at the destination', () => {
  type Request = Parameters<typeof createEncryptedExportArchive>[0];
  const occupy = ({ destZipPath }: Request) => fs.writeFileSync(destZipPath, 'kept');
  const controller = new AbortController();
  // A change either returns fields to merge into the request, or alters the disk and returns
  // undefined, which `Object.assign` ignores. The row that occupies the destination during
  // progress passes the first check and must be caught by the one at the rename.
  const rows: [change: (request: Request) => unknown, refusal: RegExp][] = [
    [() => ({ password: '' }), /password is required/],
    [({ destZipPath }) => ({ destZipPath: `${destZipPath}.tmp` }), /must be a .zip file/],
    [({ sourceDir }) => fs.rmSync(join(sourceDir, 'a')), /contains no files/],
    [({ sourceDir }) => fs.symlinkSync('a', join(sourceDir, 'link')), /symbolic links: link/],
    [() => ({ signal: controller.signal, onProgress: () => controller.abort(new Error('Stop')) }), /Stop/],
    [occupy, /already exists/],
    [(request) => ({ onProgress: () => occupy(request) }), /already exists/],
  ];
  for (const [change, refusal] of rows) {
    test(refusal.source, { skip: /link/.test(refusal.source) && noFileLinks }, async () => {
      const { root, request } = prepare({ a: 'a' });
      await assert.rejects(createEncryptedExportArchive(Object.assign(request, change(request))), refusal);
      const left = fs.readdirSync(root).filter((name) => name !== 'payload');
      const contents = left.map((name) => fs.readFileSync(join(root, name), 'utf8'));
      // Any leftover candidate file would show up as an extra item. Only the two "already exists"
      // rows may leave a file, and its contents must be untouched.
      assert.deepEqual(contents, refusal.test('already exists') ? ['kept'] : []);
    });
  }
});

test('a password has 12 to 128 printable ASCII characters', () => {
  // An empty password means no encryption and is not an error here; the archive function is what
  // refuses it.
  assert.equal(validateExportPackagePassword('').enabled, false);
  assert.deepEqual(validateExportPackagePassword(' '.repeat(12)), {
    enabled: true,
    password: ' '.repeat(12),
  });
  // Eleven emoji are 22 UTF-16 units yet count as too short, so length is measured in whole
  // characters, and before the ASCII check.
  for (const [value, refusal] of [
    [123456789012, /be text/],
    ['😀'.repeat(11), /at least 12/],
    ['a'.repeat(129), /no more than 128/],
    ['é'.repeat(12), /printable ASCII/],
  ] as const) {
    assert.throws(() => validateExportPackagePassword(value), refusal);
  }
});

test("an entity photo's name has at most 120 bytes, and is cut between characters", () => {
  const long = '証'.repeat(60);
  // For the long label, "09_" and ".jpg" leave 113 bytes. 34 characters of 3 bytes, "_" and 8 hash
  // digits take 111; a 35th character would make 114.
  for (const [index, label, extension, name] of [
    [0, 'Ana/Lopez', '.JPEG!', '01_Ana_Lopez.JPEG'],
    [99, ' ', '', '100_photo_100.jpg'],
    [8, long, 'jpg', `09_${'証'.repeat(34)}_${hashOf(long).slice(0, 8)}.jpg`],
  ] as const) {
    assert.equal(entityPhotoExportName({ index, label, extension }), name);
  }
});
