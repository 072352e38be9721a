/*
 * Tests the record functions on real temporary folders: replacing, writing once, clearing up after
 * a crash, the order of flushes, and broken input. The folder doesn't exist when a test starts, so
 * the writers have to create it, and tests that place files themselves create it first.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { readJson, removeAbandonedRecords, writeJsonAtomically, writeJsonOnce } from './durable-json.ts';

describe('a durable record', () => {
  let folder: string;
  beforeEach(() => {
    // Two levels are missing, so a writer has two folders to create and two parents to flush.
    folder = join(mkdtempSync(join(tmpdir(), 'record-')), 'new', 'folder');
  });

  test('replaces the one before and leaves nothing beside it', () => {
    const file = join(folder, 'owner.json');
    writeJsonAtomically(file, { token: 1 });
    writeJsonAtomically(file, { token: 2 });
    assert.equal(readFileSync(file, 'utf8'), '{"token":2}\n');
    assert.deepEqual(readdirSync(folder), ['owner.json']);
  });

  test('that is written once is never replaced', () => {
    const file = join(folder, 'receipt.json');
    writeJsonOnce(file, { token: 1 });
    assert.throws(() => writeJsonOnce(file, { token: 2 }), { code: 'EEXIST' });
    assert.deepEqual([readJson(file), readdirSync(folder)], [{ token: 1 }, ['receipt.json']]);
  });

  test('that a crash has left half written is removed, unless its writer may be at it', () => {
    const uuid = '0b6cf0f2-6a1e-4a6f-9d52-5f0f6e0a7c11';
    // `spawnSync` returns after the child has exited, so this id belongs to a process that has
    // ended.
    const { pid: endedPid } = spawnSync(process.execPath, ['--version']);
    const nameOf = (pid: number) => `.rename.json.${pid}.${uuid}.tmp`;
    // The parent process is still running, so only its age can condemn the second file:
    // `utimesSync` below dates it to 1970, far beyond the 60 seconds allowed.
    const [ended, old] = [nameOf(endedPid), nameOf(process.ppid)];
    // The first is fresh and its writer, this process, is alive; the second has no process id and
    // UUID in its name; the third is a finished record.
    const kept = [nameOf(process.pid), '.qel-write-probe-1.tmp', 'rename.json'];
    mkdirSync(folder, { recursive: true });
    for (const name of [ended, old, ...kept]) writeFileSync(join(folder, name), '{');
    utimesSync(join(folder, old), 0, 0);
    removeAbandonedRecords(folder);
    assert.deepEqual(readdirSync(folder).sort(), kept.sort());
  });

  for (const write of [writeJsonAtomically, writeJsonOnce]) {
    test(`from ${write.name} is flushed before it gets its name, and its folders are flushed too`, (t) => {
      const file = join(folder, 'owner.json');
      const flushes: { id: bigint; size: bigint; isPublished: boolean }[] = [];
      // Records the state at the moment of each flush instead of flushing.
      t.mock.method(fs, 'fsyncSync', (descriptor: number) => {
        const { ino, size } = fs.fstatSync(descriptor, { bigint: true });
        flushes.push({ id: ino, size, isPublished: fs.existsSync(file) });
      });
      // Named imports of `node:fs` see the mock only after this call, and the real function again
      // only after the one below.
      syncBuiltinESMExports();
      t.after(() => {
        t.mock.restoreAll();
        syncBuiltinESMExports();
      });
      write(file, { token: 1 });

      const flushOf = (path: string, isPublished: boolean) => {
        const { ino, size } = fs.statSync(path, { bigint: true });
        return { id: ino, size, isPublished };
      };
      // `makeFolder` works upwards: it flushes `new`, which holds `folder`, and then the folder
      // that holds `new`.
      const parents = [dirname(folder), dirname(dirname(folder))].map((parent) => flushOf(parent, false));
      // A rename and a hard link both keep the inode, so the record can be matched with the
      // temporary file that was flushed under another name.
      const record = flushOf(file, false);
      // Windows can't flush a folder.
      assert.deepEqual(
        flushes,
        process.platform === 'win32' ? [record] : [...parents, record, flushOf(folder, true)],
      );
    });
  }

  test('that cannot take its place says so and leaves nothing behind', () => {
    // A folder takes the record's name, and a file can't be renamed over it.
    mkdirSync(join(folder, 'owner.json'), { recursive: true });
    assert.throws(() => writeJsonAtomically(join(folder, 'owner.json'), {}));
    assert.deepEqual(readdirSync(folder), ['owner.json']);
  });

  test('that is broken reads as none', () => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'cut.json'), '{"token":');
    assert.deepEqual([readJson(join(folder, 'cut.json')), readJson(join(folder, 'none.json'))], [null, null]);
  });
});
