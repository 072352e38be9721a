/*
 * Runs the package checks against real files. Before each test a new temporary folder gets a
 * package of two small files and an empty folder, which the tests then zip, alter or swap. The
 * expected entries A and B describe those same two files, so a failure comes from the one thing
 * that a test changes. Most archives come from the program's own zip job; the encrypted one is
 * made with the 7z command.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { noArchivers, noFolderLinks, onWindows } from '../../../../../tests/lacking.ts';
import { runFileJob } from '../../../utils/files/index.ts';
import { describePackageEntryInventory, type ExpectedEntry } from './expected-entries.ts';
import { verifyFolderEntriesAgainstExpected } from './verify-folder-entries.ts';
import {
  verifyAndPublishZipEntries,
  verifyZipEntriesAgainstExpected,
  type ZipVerificationOptions,
} from './verify-zip-entries.ts';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
/**
 * The length of the text equals its size in bytes only while it is ASCII.
 */
const entry = (relativePath: string, text: string) => ({
  relativePath,
  sha256: sha256(text),
  sizeBytes: text.length,
});
const [A, B] = [entry('a', 'one'), entry('sub/b', 'two')];

/**
 * Set anew before each test, so `at` may be called only while a test or hook runs, not while the
 * tables of rows are built.
 */
let folder: string;
const at = (...names: string[]) => join(folder, ...names);
const pack = () => runFileJob('zipDirectory', { sourceDir: at('package'), destZipPath: at('staged.zip') });

beforeEach(() => {
  // The temporary directory is itself reached through a link on some systems, so its real path is
  // taken.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'verify-')));
  fs.mkdirSync(at('package/sub/empty'), { recursive: true });
  fs.writeFileSync(at('package/a'), 'one');
  fs.writeFileSync(at('package/sub/b'), 'two');
});

test('an inventory has a fixed digest in any order, and refuses entries that prove nothing', () => {
  const upper = { sizeBytes: 3, sha256: ` ${A.sha256.toUpperCase()} `, relativePath: 'Z\\"é' };
  // The digest covers this exact text: paths sorted with "Z" before "a", the backslash turned into
  // a slash, the hash trimmed and in lower case, the keys in a fixed order and a line feed at the
  // end.
  const text = `[{"relativePath":"Z/\\"é","sha256":"${A.sha256}","sizeBytes":3},{"relativePath":"a","sha256":"${A.sha256}","sizeBytes":3}]\n`;
  assert.equal(describePackageEntryInventory([A, upper]).inventorySha256, sha256(text));
  // In the last row each size is valid by itself, but their sum is beyond the largest exact
  // integer. In the row before it the two paths differ in letter case alone.
  const rows: [ExpectedEntry[], RegExp][] = [
    [[], /at least one expected file/],
    [Array(100_001).fill(A), /too many items/],
    [[{ ...A, sha256: A.sha256.slice(1) }], /valid SHA-256 hash for a\./],
    [[{ ...A, sizeBytes: -1 }], /valid size for a\./],
    [[A, { ...A, relativePath: 'A' }], /duplicate expected entry paths/],
    [[A, { ...B, sizeBytes: Number.MAX_SAFE_INTEGER }], /exceeds its supported range/],
  ];
  for (const [entries, message] of rows) assert.throws(() => describePackageEntryInventory(entries), message);
});

test('a ZIP must hold exactly the expected files, and stay as it is while it is verified', async () => {
  await pack();
  const verify = (entries: ExpectedEntry[], options?: ZipVerificationOptions) =>
    verifyZipEntriesAgainstExpected(at('staged.zip'), entries, options);
  // The result keeps the caller's order, unlike the folder check, which returns its entries
  // sorted.
  assert.deepEqual(await verify([B, A]), { ok: true, entryCount: 2, entries: [B, A] });
  await assert.rejects(verify([A]), /Missing: none\. Unexpected: sub\/b\.$/);
  // A missing file is looked up by its exact name, but an unexpected one without regard to case.
  // So a name in the wrong case is reported once, as missing.
  await assert.rejects(verify([A, entry('sub/B', 'two')]), /Missing: sub\/B\. Unexpected: none\.$/);
  await assert.rejects(verify([A, { ...B, sizeBytes: 4 }]), /integrity did not match .* for sub\/b\.$/);
  await assert.rejects(
    verify([A, B], { assertCurrent: async () => assert.fail() }),
    /guards must run synchronously/,
  );
  // The bytes stay the same and only the times change, which the guard after the callback must
  // notice.
  const onEntryVerified = () => fs.utimesSync(at('staged.zip'), 1, 1);
  await assert.rejects(verify([A, B], { onEntryVerified }), /archive changed during verification/);

  const bytes = fs.readFileSync(at('staged.zip'));
  // Changes one byte of the stored text of sub/b. The names still match, so it is the reading of
  // the entry that must fail.
  fs.writeFileSync(at('staged.zip'), bytes.fill('x', bytes.indexOf('two'), bytes.indexOf('two') + 1));
  await assert.rejects(verify([A, B]), /integrity did not match .* for sub\/b\.$/);
});

test('an encrypted ZIP needs its password, and may hold no unencrypted file', {
  skip: noArchivers,
}, async () => {
  const add = (...args: string[]) =>
    execFileSync('7z', ['a', '-tzip', '-mx=0', at('aes.zip'), ...args], { cwd: at('package') });
  const verify = (password?: string) => verifyZipEntriesAgainstExpected(at('aes.zip'), [A, B], { password });
  add('-mem=AES256', '-psecret', '.');
  assert.equal((await verify('secret')).entryCount, 2);
  await assert.rejects(verify(), /requires its password/);
  // Replaces the encrypted entry by a plain one of the same name, so the archive then holds one of
  // each kind.
  add('a');
  await assert.rejects(verify('secret'), /mixed encrypted and unencrypted/);
});

test('a ZIP that is swapped after its check is not published; on FAT the published one is hashed again', {
  skip: onWindows && 'nobody can swap an open file there',
}, async (t) => {
  const publish = (options: Parameters<typeof verifyAndPublishZipEntries>[3]) =>
    verifyAndPublishZipEntries(at('staged.zip'), at('out/final.zip'), [A, B], options);
  // Reports the right size but a wrong hash, which shows whether the published file was hashed
  // again.
  const hashFile = async (path: string) => ({ hash: sha256('other'), sizeBytes: fs.statSync(path).size });
  await pack();
  // The twin has the same bytes, so only the identity of the file can give the swap away.
  function beforePublish(): void {
    fs.copyFileSync(at('staged.zip'), at('twin'));
    fs.renameSync(at('twin'), at('staged.zip'));
  }
  await assert.rejects(publish({ beforePublish }), /staging path changed before publication/);
  // The last check comes before the destination folder is made, so a refusal leaves nothing
  // behind.
  assert.equal(fs.existsSync(at('out')), false);
  // Passes in spite of the wrong hash, because on this volume the published file is compared by
  // device and inode and `hashFile` isn't called.
  assert.equal((await publish({ hashFile })).ok, true);

  // Publishing has moved the staged file away, so a new one is needed.
  await pack();
  pretendFatVolume(t);
  await assert.rejects(publish({ hashFile }), {
    message: /did not match the verified bytes/,
    published: true,
  });
  // The failure came after the rename, so the file stays under its final name and the error says
  // `published`.
  assert.deepEqual(fs.readdirSync(at('out')), ['final.zip']);
});

describe('a package folder', () => {
  const verify = (beforeFinalCheck = () => {}) =>
    verifyFolderEntriesAgainstExpected(at('package'), [B, A], { beforeFinalCheck });
  test('passes with an empty folder in it', async () => assert.deepEqual((await verify()).entries, [A, B]));

  // "eno" is as long as "one", so only the hash can tell them apart. The hard link leaves names
  // and bytes correct, and is refused for the file's second name.
  const rows: [what: string, change: () => void, message: RegExp][] = [
    ['with another file', () => fs.writeFileSync(at('package/sub/empty/c'), ''), /entry set did not match/],
    [
      'with a file under another name',
      () => {
        fs.renameSync(at('package/a'), at('package/x'));
        fs.renameSync(at('package/x'), at('package/A')); // At once, Wine would keep the old letter case.
      },
      /entry set did not/,
    ],
    ['with changed bytes', () => fs.writeFileSync(at('package/a'), 'eno'), /integrity did not match for a\./],
    ['with a link', () => fs.symlinkSync(folder, at('package/c'), 'junction'), /cannot contain links/],
    ['with a hard link', () => fs.linkSync(at('package/a'), at('twin')), /identity could not be verified/],
    ['that is gone', () => fs.renameSync(at('package'), at('away')), /folder is unavailable/],
  ];
  for (const [what, change, message] of rows) {
    test(`fails ${what}`, { skip: what === 'with a link' && noFolderLinks }, () => {
      change();
      return assert.rejects(verify(), message);
    });
  }

  test('fails when a file is replaced after it was hashed', async () => {
    fs.writeFileSync(at('twin'), 'eno');
    // The swap comes after the hashes, and the last walk compares names only. The identity
    // recorded before hashing is what exposes it.
    await assert.rejects(
      verify(() => fs.renameSync(at('twin'), at('package/a'))),
      /identity could not be verified/,
    );
  });
});
