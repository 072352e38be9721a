/*
 * Tests packing a folder into a ZIP archive and unpacking it again, on real files in a new
 * temporary folder for each test. Most tests go through `runFileJob`, as a caller would. Where a
 * test has to interfere in the middle of the work, it hands `zipDirectory` a job of its own or
 * cancels at a progress report. Besides the content, the tests look at what is left in the target
 * folder: the finished archive, the older one, or nothing.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noArchivers, noFolderLinks, onWindows } from '../../../../../tests/lacking.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import { zipDirectory } from './create-archive.ts';
import { idleJob } from './idle-job.ts';
import { METHOD } from './zip-format.ts';
import { closeZipReader, openZipReader } from './zip-reader.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'archive-')));
  fs.mkdirSync(at('source'));
});

const zip = (options: { compressionPolicy?: 'mixed-media' } = {}) =>
  runFileJob('zipDirectory', { sourceDir: at('source'), destZipPath: at('out', 'a.zip'), ...options });

/**
 * Pairs each relative path with its content in base64, or with `false` for a folder. Empty folders
 * and changed bytes therefore count as differences, and sorting makes the order of the listing
 * irrelevant.
 */
const treeOf = (root: string) =>
  fs
    .readdirSync(root, { recursive: true, withFileTypes: true })
    .map((entry) => {
      const path = join(entry.parentPath, entry.name);
      return [relative(root, path), entry.isFile() && fs.readFileSync(path).toString('base64')];
    })
    .sort();

for (const compressionPolicy of [undefined, 'mixed-media'] as const) {
  test(`a folder comes out of its archive as it went in (${compressionPolicy ?? 'compressed'})`, async () => {
    // Names that tools on a command line may take for an option or a list file, a hidden one, one
    // beyond ASCII and one in nested folders. Windows can't hold the two that are added below.
    const names = ['-a', '@b', '.hidden', 'Ärger.txt', 'deep/er/file'];
    if (!onWindows) names.push('two\nlines', ' blanks ');
    fs.mkdirSync(at('source/empty'));
    fs.mkdirSync(at('source/deep/er'), { recursive: true });
    for (const name of names) fs.writeFileSync(at('source', name), name);
    fs.writeFileSync(at('source/nothing'), '');
    fs.writeFileSync(at('source/film'), randomBytes(3 * 1024 ** 2));
    // Zeros shrink by about a thousand to one, close to the ratio at which the limits refuse an
    // entry. The random `film` above is the opposite case, as it doesn't shrink.
    fs.writeFileSync(at('source/blank disk'), Buffer.alloc(5 * 1024 ** 2));
    // An older archive may stand there: none of it may stay.
    fs.mkdirSync(at('out'));
    fs.writeFileSync(at('out/a.zip'), 'old');

    const { destZipPath } = await zip({ ...(compressionPolicy && { compressionPolicy }) });
    assert.deepEqual(fs.readdirSync(at('out')), ['a.zip']);
    if (!noArchivers) {
      // Programs that share no code with the app check the archive too, where they are installed.
      execFileSync('unzip', ['-tqq', destZipPath]);
      execFileSync('7z', ['t', destZipPath]);
    }
    const { entryCount } = await runFileJob('extractArchive', { zipPath: destZipPath, destDir: at('back') });
    assert.deepEqual(treeOf(at('back')), treeOf(at('source')));
    // The six are three folders (`empty`, `deep`, `deep/er`) and three files (`nothing`, `film`,
    // `blank disk`).
    assert.equal(entryCount, names.length + 6);
  });
}

describe('a folder is not archived, and an older archive stays,', () => {
  const write = (name: string) => fs.writeFileSync(at('source', name), name);
  const rows: [when: string, prepare: () => void, message: RegExp][] = [
    ['when it is empty', () => {}, /No files or folders were available/],
    [
      'when it holds a link',
      () => fs.symlinkSync(folder, at('source/link'), 'junction'),
      /contains a reparse point/,
    ],
    ['when a name would come out changed', () => write('a\\b'), /cannot keep the name of this file: a\\b/],
    [
      'when two names would meet on Windows',
      () => ['a', 'A'].forEach(write),
      /a duplicate entry path: [aA]$/,
    ],
    ['when it is none', () => fs.rmdirSync(at('source')), /The source file was not found/],
  ];
  for (const [when, prepare, message] of rows) {
    // The title decides what a row needs: a system that can make folder links, or one other than
    // Windows. There `a\b` would be a path, and `a` and `A` the same file.
    test(when, { skip: /link/.test(when) ? noFolderLinks : /name/.test(when) && onWindows }, async () => {
      fs.mkdirSync(at('out'));
      fs.writeFileSync(at('out/a.zip'), 'old');
      prepare();
      await assert.rejects(zip(), { message });
      // Compares the whole folder, so a half-written archive under a hidden name would fail the
      // test as well.
      assert.deepEqual(treeOf(at('out')), [['a.zip', Buffer.from('old').toString('base64')]]);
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
  // Called directly instead of through `runFileJob`, so that the changed job reaches it. The file
  // was listed with one byte and holds two when it is packed.
  const packing = zipDirectory({ sourceDir: at('source'), destZipPath: at('out/a.zip') }, job);
  await assert.rejects(packing, { code: 'FILE_JOB_IDENTITY_CHANGED' });
  assert.equal(fs.existsSync(at('out/a.zip')), false);
});

test('only what shrinks is deflated, and mixed media is stored', async () => {
  const text = 'The same line again.\n';
  // One large and one small file of each kind: random bytes that can't shrink, and repeated text
  // of 2.1 MB and of 189 bytes. The choice must hold at both sizes.
  const files = {
    film: randomBytes(1e6),
    key: randomBytes(1e3),
    log: text.repeat(1e5),
    note: text.repeat(9),
  };
  for (const [name, content] of Object.entries(files)) fs.writeFileSync(at('source', name), content);
  function deflatedIn({ destZipPath }: { destZipPath: string }): string[] {
    const reader = openZipReader(destZipPath);
    // The reader has listed its entries on opening, so it can be closed before they are looked at.
    closeZipReader(reader);
    const deflated = [...reader.entries.values()].filter(({ method }) => method === METHOD.deflated);
    return deflated.map(({ name }) => name).sort();
  }
  assert.deepEqual(deflatedIn(await zip()), ['log', 'note']);
  assert.deepEqual(deflatedIn(await zip({ compressionPolicy: 'mixed-media' })), []);
});

test('a cancel in the middle of a file leaves nothing', async () => {
  fs.writeFileSync(at('source/disk'), '');
  // Gives the file a length of 1 GiB without writing it, so that plenty is left to pack when the
  // first progress report comes.
  fs.truncateSync(at('source/disk'), 1024 ** 3);
  const cancel = new AbortController();
  const payload = { sourceDir: at('source'), destZipPath: at('out/a.zip') };
  const packing = runFileJob('zipDirectory', payload, {
    signal: cancel.signal,
    onProgress: () => cancel.abort(),
  });
  await assert.rejects(packing, { code: 'FILE_JOB_CANCELED' });
  // The target folder was made before the packing and stays. The unfinished archive in it must be
  // gone.
  assert.deepEqual(fs.readdirSync(at('out')), []);
});
