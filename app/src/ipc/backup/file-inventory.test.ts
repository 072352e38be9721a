/*
 * Builds a small tree of files for each test and checks how it is listed, hashed, verified and
 * copied. The failing cases share one pattern: a correct hashed inventory is taken, one thing in
 * it or in the folder is spoiled, and the verification has to reject with the message for just
 * that fault. The last test holds strict copies to the same inventory.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noFileLinks } from '../../../../tests/lacking.ts';
import {
  copyDirectoryStrict,
  copyFileStrict,
  createHashedFileInventory,
  type HashedInventoryEntry,
  listFileInventory,
  verifyFileInventory,
  verifyHashedFileInventory,
} from './file-inventory.ts';

let root: string;

/**
 * Without a content the file holds its own name, so its size is the length of the name:
 * `sub/b.txt` has 9 bytes.
 */
function write(name: string, content = name): void {
  const path = join(root, name);
  fs.mkdirSync(dirname(path), { recursive: true });
  fs.writeFileSync(path, content);
}

beforeEach(() => {
  root = fs.mkdtempSync(join(tmpdir(), 'inventory-'));
  for (const name of ['b.txt', 'sub/b.txt', 'sub/deep/a.txt']) write(name);
});

test('an inventory lists every file, and an exclusion counts for its whole path only', async () => {
  // An inventory holds files only, so this folder must not appear in it.
  fs.mkdirSync(join(root, 'empty'));
  const listed = async (...exclude: string[]) =>
    (await listFileInventory(root, { exclude })).map(({ path, sizeBytes }) => `${path} ${sizeBytes}`);
  assert.deepEqual(await listed(), ['b.txt 5', 'sub/b.txt 9', 'sub/deep/a.txt 14']);
  // Excluding `b.txt` leaves `sub/b.txt` in the list. The second exclusion shows that backslashes
  // and a leading dot are understood, and that a folder takes its content with it.
  assert.deepEqual(await listed('b.txt', '.\\sub\\deep'), ['sub/b.txt 9']);
  // A missing folder counts as empty here, while `copyDirectoryStrict` refuses it as a source.
  assert.deepEqual(await listFileInventory(join(root, 'missing')), []);
});

describe('a folder fails its inventory', () => {
  type Entries = (HashedInventoryEntry & Record<string, unknown>)[];
  // `other` has the form of a SHA-256 but fits no file here; the single `f` further down fails by
  // its form alone.
  const [first, other] = [(entries: Entries) => entries[0] as Entries[number], 'f'.repeat(64)];
  // Rows that keep only the first entry leave two files undeclared, yet expect the message about
  // the entry: entries are checked before surplus files. The rows about hashes keep the rest of
  // the list, so that no undeclared file gets in the way.
  const rows: [string, (entries: Entries) => unknown, message: RegExp][] = [
    ['without any entry', () => [], /^Backup inventory is missing or empty\.$/],
    ['when it is no list', () => ({ length: 1 }), /^Backup inventory is missing or empty\.$/],
    ['with an absolute path', (all) => [{ ...first(all), path: '/b.txt' }], /^Unsafe .*: \/b\.txt$/],
    ['with a way out', (all) => [{ ...first(all), path: 'sub\\..\\b.txt' }], /^Unsafe backup inventory path/],
    ['with a repeated path', (all) => [...all, { ...first(all), path: './b.txt' }], /^Duplicate .*: b\.txt$/],
    ['with a lost file', (all) => [{ ...first(all), path: 'c.txt' }], /^Backup is missing .*: c\.txt$/],
    ['with a folder as a file', (all) => [{ ...first(all), path: 'sub' }], /is not a file: sub$/],
    ['with another size', (all) => [{ ...first(all), sizeBytes: 4 }], /^Backup file size mismatch: b\.txt$/],
    ['without a size', (all) => [{ path: first(all).path }], /^Backup file size mismatch: b\.txt$/],
    ['with a file too many', (all) => all.slice(1), /^Backup contains an undeclared file: b\.txt$/],
    [
      'with another hash',
      (all) => [{ ...first(all), sha256: other }, ...all.slice(1)],
      /^Backup file SHA-256 mismatch: b/,
    ],
    [
      'with half a hash',
      (all) => [{ ...first(all), sha256: 'f' }, ...all.slice(1)],
      /SHA-256 is invalid: b\.txt$/,
    ],
    [
      'with a link in it',
      (all) => {
        // Replaces the file by a link to another one after the inventory was taken. The link
        // itself has to be named, although the size behind it differs as well, 9 bytes against 5.
        fs.rmSync(join(root, 'b.txt'));
        fs.symlinkSync(join(root, 'sub/b.txt'), join(root, 'b.txt'));
        return all;
      },
      /^Backup staging cannot include symbolic links: b\.txt$/,
    ],
  ];
  for (const [how, spoil, message] of rows) {
    // Only the row about the link is skipped, on systems where file links can't be made.
    test(how, { skip: /link/.test(how) && noFileLinks }, async () => {
      const inventory = spoil([...(await createHashedFileInventory(root))] as Entries);
      await assert.rejects(verifyHashedFileInventory(root, inventory), { message });
    });
  }
});

test('hashes in capitals, sizes as texts and a file that is allowed besides are accepted', async () => {
  const inventory = (await createHashedFileInventory(root)).map(({ path, sizeBytes, sha256 }) => ({
    path,
    sizeBytes: String(sizeBytes),
    sha256: sha256.toUpperCase(),
  }));
  // Written after the inventory, so it is undeclared and passes only by `allowedExtra`. It isn't
  // counted either: `fileCount` stays 3.
  write('meta.json');
  const options = { allowedExtra: ['meta.json'] };
  assert.equal(await verifyHashedFileInventory(root, inventory, options), true);
  assert.deepEqual(await verifyFileInventory(root, inventory, options), { ok: true, fileCount: 3 });
});

test('a strict copy is whole, or is refused under its label', async () => {
  const target = fs.mkdtempSync(join(tmpdir(), 'strict-'));
  const [copy, missing] = [join(target, 'copy'), join(root, 'missing')];
  // The answer of a copy is its inventory, which has to equal that of the source.
  assert.deepEqual(await copyDirectoryStrict(root, join(target, 'tree')), await listFileInventory(root));
  assert.equal(await copyFileStrict(join(root, 'b.txt'), join(target, 'b.txt')), 5);
  // The third argument opens the message, so the reader learns which part of the backup failed.
  await assert.rejects(copyDirectoryStrict(missing, copy, 'Exports'), {
    message: 'Exports source is missing.',
  });
  await assert.rejects(copyFileStrict(missing, copy, 'Settings'), { message: 'Settings source is missing.' });
  write('extra');
  // Leaves the target with a single file that the source lacks. Copying doesn't remove it, so the
  // two inventories differ and the verification fails.
  fs.writeFileSync(join(target, 'tree', 'more'), '');
  fs.rmSync(join(target, 'tree', 'b.txt'));
  fs.rmSync(join(target, 'tree', 'sub'), { recursive: true });
  await assert.rejects(copyDirectoryStrict(root, join(target, 'tree'), 'Exports'), {
    message: 'Exports copy verification failed.',
  });
});
