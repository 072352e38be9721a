import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { waitFor } from '../../../../../tests/wait-for.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import { zipDirectory } from './create-archive.ts';
import { idleJob } from './idle-job.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'archive-')));
  fs.mkdirSync(at('source'));
});

const zip = (options: { compressionPolicy?: 'mixed-media' } = {}) =>
  runFileJob('zipDirectory', { sourceDir: at('source'), destZipPath: at('out', 'a.zip'), ...options });

const treeOf = (root: string) =>
  fs
    .readdirSync(root, { recursive: true, withFileTypes: true })
    .map((entry) => {
      const path = join(entry.parentPath, entry.name);
      return [path.slice(root.length), entry.isFile() && fs.readFileSync(path).toString('base64')];
    })
    .sort();

for (const compressionPolicy of [undefined, 'mixed-media'] as const) {
  test(`a folder comes out of its archive as it went in (${compressionPolicy ?? 'compressed'})`, async () => {
    const names = ['-a', '@b', '.hidden', 'Ärger.txt', 'two\nlines', ' blanks ', 'deep/er/file'];
    fs.mkdirSync(at('source/empty'));
    fs.mkdirSync(at('source/deep/er'), { recursive: true });
    for (const name of names) fs.writeFileSync(at('source', name), name);
    fs.writeFileSync(at('source/nothing'), '');
    fs.writeFileSync(at('source/film'), randomBytes(3 * 1024 ** 2));
    fs.writeFileSync(at('source/blank disk'), Buffer.alloc(5 * 1024 ** 2));
    // An older archive may stand there: none of it may stay.
    fs.mkdirSync(at('out'));
    fs.writeFileSync(at('old'), 'old');
    execFileSync('zip', ['-q', 'out/a.zip', 'old'], { cwd: folder });

    const { destZipPath } = await zip({ ...(compressionPolicy && { compressionPolicy }) });
    assert.deepEqual(fs.readdirSync(at('out')), ['a.zip']);
    execFileSync('unzip', ['-tqq', destZipPath]);
    const { entryCount } = await runFileJob('extractArchive', { zipPath: destZipPath, destDir: at('back') });
    assert.deepEqual(treeOf(at('back')), treeOf(at('source')));
    assert.equal(entryCount, 13);
  });
}

describe('a folder is not archived, and an older archive stays,', () => {
  const write = (name: string) => fs.writeFileSync(at('source', name), name);
  const rows: [when: string, prepare: () => void, message: RegExp][] = [
    ['when it is empty', () => {}, /No files or folders were available/],
    ['when it holds a link', () => fs.symlinkSync(folder, at('source/link')), /contains a reparse point/],
    ['when a name would come out changed', () => write('a\\b'), /cannot keep the name of this file: a\\b/],
    [
      'when two names would meet on Windows',
      () => ['a', 'A'].forEach(write),
      /a duplicate entry path: [aA]$/,
    ],
    ['when it is none', () => fs.rmdirSync(at('source')), /The source file was not found/],
  ];
  for (const [when, prepare, message] of rows) {
    test(when, async () => {
      fs.mkdirSync(at('out'));
      fs.writeFileSync(at('out/a.zip'), 'old');
      prepare();
      await assert.rejects(zip(), { message });
      assert.deepEqual(treeOf(at('out')), [['/a.zip', Buffer.from('old').toString('base64')]]);
    });
  }
});

test('a folder that changes while it is packed gives no archive', async () => {
  fs.writeFileSync(at('source/a'), 'a');
  const job = {
    ...idleJob(),
    // The folder has been listed by now, and not yet packed.
    announceCandidates: () => fs.appendFileSync(at('source/a'), 'b'),
  };
  const packing = zipDirectory({ sourceDir: at('source'), destZipPath: at('out/a.zip') }, job);
  await assert.rejects(packing, { code: 'FILE_JOB_IDENTITY_CHANGED' });
  assert.equal(fs.existsSync(at('out/a.zip')), false);
});

test('an archive may take its time as long as it grows; then its job ends and leaves nothing', async (t) => {
  const { PATH } = process.env;
  t.after(() => {
    process.env.PATH = PATH;
  });
  process.env.PATH = `${at('bin')}:${PATH}`;
  fs.mkdirSync(at('bin'));
  // Writes 20 bytes at a time, and goes on when the test creates the next file in `bin`.
  const slowZip = `#!/bin/sh
    if [ -e stuck ]; then exec sleep 600; fi
    PATH=$\{PATH#*:}
    zip "$@" | { for part in 1 2; do head -c 20; until [ -e '${at('bin')}'/$part ]; do sleep 0.05; done; done; cat; }`;
  fs.writeFileSync(at('bin/zip'), slowZip, { mode: 0o755 });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let reports = 0;
  const pack = (name: string) => {
    fs.mkdirSync(at(name));
    fs.writeFileSync(at(name, name), '');
    const options = { timeoutMs: 60_000, resetTimeoutOnProgress: true, onProgress: () => reports++ };
    return runFileJob('zipDirectory', { sourceDir: at(name), destZipPath: at('out', name) }, options);
  };
  const slow = pack('slow');
  const stuck = assert.rejects(pack('stuck'), { code: 'FILE_JOB_TIMEOUT' });
  for (const part of [1, 2]) {
    await waitFor(`the report of part ${part}`, () => reports >= part);
    assert.equal(reports, part, 'only growth is reported');
    t.mock.timers.tick(40_000);
    fs.writeFileSync(at('bin', String(part)), '');
  }
  await Promise.all([slow, stuck]);
  assert.deepEqual(fs.readdirSync(at('out')), ['slow']);
});
