/*
 * Tests the helpers for naming, copying, measuring and deleting against real files in temporary
 * folders. `folderWith` builds such a folder and returns a function that turns a short name into
 * its path there, which the tests use for inputs and expected results alike.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { ensureManagedDirectory, resolvePhysicalMediaPath, rmDirSafe } from '../storage/managed-storage.ts';
import {
  copyFileIfExistsAsync,
  copyJobsWithFallback,
  dirSizeBytes,
  reserveUniquePath,
  uniquePath,
} from './index.ts';

/** A folder with these files, each holding its own name. */
function folderWith(...names: string[]): (name: string) => string {
  const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'helpers-')));
  const at = (name: string) => join(folder, name);
  for (const name of names) {
    fs.mkdirSync(dirname(at(name)), { recursive: true });
    fs.writeFileSync(at(name), name);
  }
  return at;
}

test('a taken name gets the first free number before its last extension', () => {
  // `a.tar_1.gz` is taken too, so `a.tar.gz` goes on to 2. The dot that starts `.env` doesn't
  // count as the start of an extension.
  const at = folderWith('a.tar.gz', 'a.tar_1.gz', 'notes', '.env');
  assert.deepEqual(
    ['free.txt', 'a.tar.gz', 'notes', '.env'].map((name) => uniquePath(at(name))),
    ['free.txt', 'a.tar_2.gz', 'notes_1', '.env_1'].map(at),
  );
});

test('reserved names never differ by letter case alone, and end with the time after 999', () => {
  const at = folderWith();
  const reserved = new Set<string>();
  reserveUniquePath(at('A.txt'), reserved);
  // `A.txt` is only in the set, not on the disk, yet `a.txt` collides with it. The first 999 calls
  // give `a_1` to `a_999`; the thousandth, at index 999, gets a 13-digit time in milliseconds.
  const next = Array.from({ length: 1000 }, () => reserveUniquePath(at('a.txt'), reserved));
  assert.deepEqual([next[0], next[998]], [at('a_1.txt'), at('a_999.txt')]);
  assert.match(String(next[999]), /a_\d{13}\.txt$/);
});

test('missing sources are skipped, or counted in the refusal when all are required', async () => {
  const at = folderWith();
  const jobs = ['a', 'b'].map((name) => ({ srcPath: at(name), destPath: at(`out/${name}`) }));
  assert.deepEqual(await copyJobsWithFallback(jobs), { copiedCount: 0, totalBytes: 0 });
  await assert.rejects(
    copyJobsWithFallback(jobs, { requireAllSources: true }),
    /2 required source files are/,
  );
});

test("a failed copy is an error, except for the database's companion files", async () => {
  const at = folderWith('qel.sqlite', 'qel.sqlite-SHM', 'taken');
  assert.equal(await copyFileIfExistsAsync(at('qel.sqlite'), at('new/copy')), true);
  // `taken` is in the way of both copies. The companion file only returns false, even with its
  // ending in capitals, while the database itself throws.
  assert.equal(await copyFileIfExistsAsync(at('qel.sqlite-SHM'), at('taken')), false);
  await assert.rejects(copyFileIfExistsAsync(at('qel.sqlite'), at('taken')), { code: 'EEXIST' });
});

test('only a marked folder is deleted where a managed one is required', async () => {
  const at = folderWith('ours/a', 'theirs/deep/bb');
  ensureManagedDirectory(at('ours'));
  for (const name of ['ours', 'theirs'])
    await rmDirSafe(at(name), { requireManaged: true, dataRoot: at('') });
  // `ours` has been marked and is gone with its file; `theirs` was not and stays. Each file holds
  // its own name, so 14 bytes are left.
  assert.equal(await dirSizeBytes(at('')), 'theirs/deep/bb'.length);
});

test("moved media are looked for in their own item's folder only", () => {
  const at = folderWith('_physical/ev-1/photo.jpg');
  const image_path = 'D:\\old\\photo.jpg';
  // Item 1 finds `photo.jpg` in `_physical/ev-1`. Item 2 has no folder of its own, so it gets its
  // recorded path back and not the photo of item 1.
  const resolved = [1, 2].map((id) => resolvePhysicalMediaPath(at(''), { id, image_path }, 'image_path'));
  assert.deepEqual(resolved, [at('_physical/ev-1/photo.jpg'), image_path]);
});
