/*
 * Runs the copy jobs on real files in a temporary folder that is new for each test. Each file
 * written by the helper holds its own name, so a copy's content shows which source it came from
 * and its size follows from its path. The tests check results, error codes and what is left on
 * disk after a failure.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { noFileLinks } from '../../../../../tests/lacking.ts';
import { listTree } from '../../../../../tests/list-tree.ts';
import { idleJob } from '../archives/idle-job.ts';
import { runFileJob } from './file-jobs.ts';
import { copyDirectory } from './plain-copies.ts';

let folder: string;
const at = (name: string) => join(folder, name);

function write(...files: string[]): void {
  for (const name of files) {
    fs.mkdirSync(dirname(at(name)), { recursive: true });
    fs.writeFileSync(at(name), name);
  }
}

const listed = (name: string) => listTree(at(name));

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'plain-')));
});

describe('a copied folder', () => {
  test('has everything but what is excluded, empty folders too', async () => {
    write(
      'from/qel.sqlite',
      'from/qel.sqlite-wal',
      'from/logs/today',
      'from/case/photo.jpg',
      'from/case/tmp',
    );
    // Ends in an excluded suffix, but suffixes apply to files only, so this folder must appear in
    // the copy.
    fs.mkdirSync(at('from/empty-wal'));
    fs.writeFileSync(at('from/lock'), '');
    // The blank suffix must be dropped, or no file would be left to copy. The name 'logs' takes
    // its folder along with all it contains.
    const { jobId: _, ...result } = await runFileJob('copyDirectory', {
      srcDir: at('from'),
      destDir: at('to/here'),
      excludeNames: ['lock', 'logs'],
      excludeSuffixes: ['-wal', ' '],
      excludeRelativePaths: ['.\\case\\tmp'],
    });
    // Contents equal paths, so the sum is 15 + 19 = 34 bytes. The two directories counted are
    // 'case' and 'empty-wal', without the destination itself.
    const totalBytes = 'from/qel.sqlite'.length + 'from/case/photo.jpg'.length;
    assert.deepEqual(result, { copiedCount: 2, totalBytes, directoryCount: 2, destDir: at('to/here') });
    assert.deepEqual(listed('to/here'), ['case', 'case/photo.jpg', 'empty-wal', 'qel.sqlite']);
    assert.equal(fs.readFileSync(at('to/here/case/photo.jpg'), 'utf8'), 'from/case/photo.jpg');
  });

  test('follows no link', { skip: noFileLinks }, async () => {
    write('from/a');
    fs.symlinkSync(at('from'), at('link'), 'junction');
    const copy = (srcDir: string) => runFileJob('copyDirectory', { srcDir: at(srcDir), destDir: at('to') });
    // The link points to a real folder, so this fails only because the source is examined without
    // following links.
    await assert.rejects(() => copy('link'), { message: 'The copy source is not a directory.' });
    fs.symlinkSync(at('from/a'), at('from/b'));
    await assert.rejects(() => copy('from'), { message: 'The source directory contains a reparse point.' });
    // Both refusals come before the destination is made, because the whole tree is listed first.
    assert.equal(fs.existsSync(at('to')), false);
  });
});

test('a folder whose files may be linked is copied where the volume has no links', async (t) => {
  write('from/case/a');
  const copy = (name: string) =>
    copyDirectory({ srcDir: at('from'), destDir: at(name), mayLink: true }, idleJob());
  assert.equal((await copy('linked')).copiedCount, 1);
  pretendFatVolume(t);
  assert.equal((await copy('copied')).copiedCount, 1);
  const isSameFile = (name: string) => fs.statSync(at(name)).ino === fs.statSync(at('from/case/a')).ino;
  // A hard link shares its inode with the source, while a copy has one of its own. The count is 1
  // both times, since linked files count as copied.
  assert.deepEqual(['linked/case/a', 'copied/case/a'].map(isSameFile), [true, false]);
  assert.equal(fs.readFileSync(at('copied/case/a'), 'utf8'), 'from/case/a');
});

describe('a plain copy', () => {
  const copy = (name: string, overwrite: boolean) => ({
    srcPath: at(name),
    destPath: at(`to/${name}`),
    overwrite,
  });

  test('replaces only what it may, and keeps what was complete', async () => {
    write('a', 'b', 'c', 'to/a', 'to/b');
    const files = [copy('a', true), copy('b', false), copy('c', false)];
    // The first copy replaces 'to/a', the second meets a file that it may not replace, and the
    // third must leave nothing behind.
    await assert.rejects(() => runFileJob('copyFiles', { files }), { code: 'EEXIST', side: 'destination' });
    assert.deepEqual(listed('to'), ['a', 'b']);
    assert.deepEqual(
      [fs.readFileSync(at('to/a'), 'utf8'), fs.readFileSync(at('to/b'), 'utf8')],
      ['a', 'to/b'],
    );
  });

  test('never empties its own source, whatever name it has', async () => {
    write('a');
    // 'b' is a second name of the same file, so comparing paths would not reveal that source and
    // destination are one.
    fs.linkSync(at('a'), at('b'));
    for (const name of ['a', 'b']) {
      const files = [{ srcPath: at('a'), destPath: at(name), overwrite: true }];
      await assert.rejects(() => runFileJob('copyFiles', { files }), { code: 'FILE_JOB_SOURCE_DESTINATION' });
    }
    assert.equal(fs.readFileSync(at('a'), 'utf8'), 'a');
  });

  test('begins only when every source is there', async () => {
    write('a');
    // The source that exists comes first, which proves that the missing one is noticed before any
    // writing and not when its turn comes.
    const files = [copy('a', false), copy('missing', false)];
    const failure = { code: 'ENOENT', side: 'source', message: 'The source file was not found.' };
    await assert.rejects(() => runFileJob('copyFiles', { files }), failure);
    assert.equal(fs.existsSync(at('to')), false);
    // A blank path counts as a malformed request, not as a missing file.
    const blank = [{ srcPath: ' ', destPath: at('x') }];
    await assert.rejects(() => runFileJob('copyFiles', { files: blank }), {
      code: 'FILE_JOB_INVALID_REQUEST',
    });
  });
});
