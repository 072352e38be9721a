/*
 * Checks extraction end to end on archives mostly built in memory, and `judgeEntries` alone for
 * sizes too large to build. Before each test a new temporary folder is put in a shared variable
 * that `at` reads; `extract` writes the archive there and unpacks it into `out`. The refusal table
 * pairs an archive with the message it must cause, and each row also asserts that `out` holds
 * nothing. The later tests cover limits, disk space, blank data, 64-bit sizes and jobs that share
 * an archive.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noArchivers } from '../../../../../tests/lacking.ts';
import { extractArchive } from './extract-archive.ts';
import { idleJob } from './idle-job.ts';
import { judgeEntries } from './judge-entries.ts';
import { archiveOf, writeEntry } from './test-archive.ts';

/**
 * Set only once a test starts, so `at` can't be called while the table below is being built.
 */
let folder: string;
const at = (...names: string[]) => join(folder, ...names);

beforeEach(() => {
  // The system's temporary folder may lie behind a link, as on macOS; `realpathSync` makes the
  // paths from `at` real ones.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'extract-')));
});

/**
 * `out` isn't cleared between calls. A second call in one test works only if the first left no
 * file of the same name, because extraction refuses to overwrite.
 */
function extract(archive: Buffer) {
  fs.writeFileSync(at('archive.zip'), archive);
  return extractArchive({ zipPath: at('archive.zip'), destDir: at('out') }, idleJob());
}

/**
 * Accepted on its own, as the disk space test shows. Placed before a bad entry, it would turn up
 * in `out` if writing began before the whole archive was judged.
 */
const PLAIN = { name: 'plain' };

describe('an archive is refused, and leaves no file,', () => {
  // Messages show names after backslashes became slashes, so `C:\x` is reported as `C:/x`. A
  // pattern ending in `$` also pins which entry is blamed. Rows with a wrong sum or size fail
  // while a file is being written, so they also test that the partial file is removed.
  const rows: [what: string, archive: Buffer, message: RegExp][] = [
    ['with an absolute path', archiveOf([PLAIN, { name: '/etc/x' }]), /an absolute path: \/etc\/x$/],
    ['with a drive', archiveOf([PLAIN, { name: 'C:\\x' }]), /an absolute path: C:\/x$/],
    ['with a path that climbs out', archiveOf([PLAIN, { name: 'a\\..\\x' }]), /an unsafe path: a\/\.\.\/x$/],
    ['with a name that no disk takes', archiveOf([PLAIN, { name: 'a\0b' }]), /an unsafe path: a\0b$/],
    ['with a name like a way out', archiveOf([PLAIN, { name: '..x' }]), /resolved outside the .*: \.\.x$/],
    [
      'with a name that is not UTF-8',
      Buffer.from(
        archiveOf([PLAIN, { name: 'Zo#e' }])
          .toString('latin1')
          .replaceAll('Zo#e', 'Zo\xebe'),
        'latin1',
      ),
      /a name that is not UTF-8/,
    ],
    ['with a blank name', archiveOf([PLAIN, { name: ' ' }]), /an empty entry name/],
    ['with one file twice', archiveOf([{ name: 'a/b' }, { name: 'A\\B' }]), /a duplicate entry path: A\/B$/],
    ['with a file for a folder', archiveOf([{ name: 'A' }, { name: 'a/b/c' }]), /in place of a folder: a$/],
    ['with a link', archiveOf([PLAIN, { name: 'a', attributes: 0xa1ff0000 }]), /symbolic-link or reparse/],
    ['with a junction', archiveOf([PLAIN, { name: 'a', attributes: 0x400 }]), /symbolic-link or reparse/],
    ['with an encrypted file', archiveOf([PLAIN, { name: 'a', flags: 1 }]), /cannot contain encrypted/],
    ['with a foreign compression', archiveOf([PLAIN, { name: 'a', method: 12 }]), /unsupported compression/],
    ['that is a bomb', archiveOf([PLAIN, { name: 'a', size: 2 ** 31 }]), /ratio exceeds .*: a$/],
    [
      'whose entries share their bytes',
      archiveOf([
        { name: 'a', method: 0, data: writeEntry(PLAIN, 0).bytes },
        { ...PLAIN, offset: 31 },
      ]),
      /overlapping entries: a$/,
    ],
    ['with two names for one entry', archiveOf([{ name: 'a', ownName: 'b' }]), /did not match the central/],
    ['with a wrong sum', archiveOf([{ name: 'a', sum: 1 }]), /is damaged: a$/],
    ['with more than it says', archiveOf([{ name: 'a', size: 3 }]), /size did not match its .*: a$/],
    ['with less than it says', archiveOf([{ name: 'a', size: 5 }]), /size did not match its .*: a$/],
    [
      'with a large file that holds more than it says',
      archiveOf([{ name: 'a', data: Buffer.alloc(2 ** 22), size: 2 ** 21 }]),
      /size did not match its .*: a$/,
    ],
    [
      'with a large file that is damaged',
      archiveOf([{ name: 'a', method: 0, data: Buffer.alloc(2 ** 22), sum: 1 }]),
      /is damaged: a$/,
    ],
    ['without entries', archiveOf([]), /did not contain any entries/],
    ['with fewer entries than it says', archiveOf([PLAIN], { count: 0xffff }), /count did not match/],
    ['that is one of several', archiveOf([PLAIN], { disk: 1 }), /Split ZIP archives are not supported/],
    [
      'with something behind its end',
      Buffer.concat([archiveOf([PLAIN]), Buffer.alloc(1)]),
      /end-of-directory metadata was not found/,
    ],
    ['that lacks its beginning', archiveOf([PLAIN]).subarray(1), /unsafe byte range/],
    ['that is no archive', Buffer.from('text'), /end-of-directory metadata was not found/],
    ['that is empty', Buffer.alloc(0), /requires a non-empty ZIP file/],
  ];
  for (const [what, archive, message] of rows) {
    test(what, async () => {
      await assert.rejects(extract(archive), { message });
      // An archive refused by `judgeEntries` fails before `out` is made, one with a wrong sum
      // after it. A missing folder and an empty one therefore both pass.
      assert.deepEqual(fs.existsSync(at('out')) ? fs.readdirSync(at('out')) : [], []);
    });
  }
});

test('an archive may hold neither more than the limits nor, on Windows, names that it gives a meaning', () => {
  // Equal sizes give a compression ratio of 1, so only the size limits can refuse these entries.
  const file = { name: 'a', isFolder: false, size: 2 ** 40, compressedSize: 2 ** 40 };
  const files = ['a', 'b', 'c'].map((name) => ({ ...file, name }));
  // Two files of 2 ** 40 bytes reach the total of 2 ** 41 and still pass; the third exceeds it.
  // One file may hold exactly 2 ** 40 bytes, and a single byte more is refused.
  assert.equal(judgeEntries(files.slice(1)).expandedBytes, 2 ** 41);
  assert.throws(() => judgeEntries(files), /expanded size exceeds the configured/);
  assert.throws(
    () => judgeEntries([{ ...file, size: 2 ** 40 + 1 }]),
    /exceeds the allowed expanded size: a$/,
  );
  // Passing `win32` applies the Windows rules on any platform. `ab:stream` has two letters before
  // the colon because a single one would be refused as a drive.
  for (const name of ['ab:stream', 'b/nul.txt', 'a.', 'a /b']) {
    assert.throws(() => judgeEntries([{ ...file, name }], win32), /a name that Windows cannot store/);
  }
});

test('what doesn’t fit on the disk is not begun', async (t) => {
  // The fixture expands to 4 bytes and the reserve is 512 MiB, so this is one byte short. With a
  // block size of 1, `free` counts bytes.
  let free = 512n * 1024n ** 2n + 3n;
  t.mock.method(fs, 'statfsSync', () => ({ bavail: free, bsize: 1n }));
  // Named imports of `node:fs` see the mocked function only after this call, and the real one
  // again only after the call in the cleanup.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await assert.rejects(extract(archiveOf([PLAIN])), /Insufficient free disk space/);
  // `out` exists by now, since it is made before the space is measured.
  assert.deepEqual(fs.readdirSync(at('out')), []);
  // Free space now equals the need exactly, which is enough.
  free++;
  assert.equal((await extract(archiveOf([PLAIN]))).expandedBytes, 4);
});

test('a blank disk image is no bomb', async () => {
  // Zeros deflate to about a thousandth of their size, close to the format's extreme, and the
  // ratio limit must leave room for that.
  const zeros = Buffer.alloc(20 * 1024 ** 2);
  await extract(archiveOf([{ name: 'image', data: zeros }]));
  assert.ok(fs.readFileSync(at('out/image')).equals(zeros));
});

test('an archive with 64-bit sizes is read like any other', { skip: noArchivers }, async () => {
  fs.writeFileSync(at('a'), 'a');
  // `-fz` forces the 64-bit fields even for this file of one byte.
  execFileSync('zip', ['-q', '-fz', 'large.zip', 'a'], { cwd: folder });
  await extract(fs.readFileSync(at('large.zip')));
  assert.equal(fs.readFileSync(at('out/a'), 'utf8'), 'a');
});

test('several jobs share an archive, and hash each file once', async () => {
  fs.writeFileSync(at('archive.zip'), archiveOf(['a', 'b', 'c', 'empty/'].map((name) => ({ name }))));
  const hashes = [0, 1].flatMap((index) => {
    const hashesPath = at(`${index}.json`);
    return { hashesPath, share: { index, of: 2 } };
  });
  const [zipPath, destDir] = [at('archive.zip'), at('out')];
  // The shares run in turn, and share 0 is the one that makes the listed folders.
  for (const share of hashes) await extractArchive({ zipPath, destDir, ...share }, idleJob());
  const read = hashes.map(({ hashesPath }) => JSON.parse(fs.readFileSync(hashesPath, 'utf8')));
  const sha256 = '3a6eb0790f39ac87c94f3856b2dd2c5d110e6811602261a9a923d3bb23adc8b7';
  const hashed = (name: string) => [name, sha256];
  // Each file counts as 4 bytes plus 1. `a` goes to share 0 (5, 0), `b` to share 1 (5, 5), and the
  // tie sends `c` to share 0.
  assert.deepEqual(read, [[hashed('a'), hashed('c')], [hashed('b')]]);
  assert.deepEqual(fs.readdirSync(destDir).sort(), ['a', 'b', 'c', 'empty']);
});
