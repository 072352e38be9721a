import fs, { type BigIntStats, type PathLike } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import type { TestContext } from 'node:test';

/**
 * Makes files behave as on FAT until the test ends: hard links fail, and a file's id belongs to its directory entry.
 * A file that is renamed onto another takes over the other's id. Worker threads still see the real ids, so a file
 * that a worker reads must not have been renamed before its identity is compared with the host's.
 */
export function pretendFatVolume(t: TestContext): void {
  const ids = new Map<bigint, bigint>();
  const held: number[] = [];
  let lastId = 2n ** 60n;
  const { lstatSync, renameSync } = fs;
  const idAt = (path: PathLike) => {
    const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
    return found && { file: found.ino, id: ids.get(found.ino) ?? found.ino };
  };

  for (const name of ['lstatSync', 'statSync', 'fstatSync'] as const) {
    const read = fs[name] as (...given: unknown[]) => BigIntStats | undefined;
    t.mock.method(fs, name, (...given: unknown[]) => {
      const found = read(...given);
      const id = found && ids.get(found.ino);
      return id ? Object.assign(found, { ino: id }) : found;
    });
  }
  t.mock.method(fs, 'linkSync', (path: PathLike) => {
    throw Object.assign(new Error('EPERM: operation not permitted, link'), { code: 'EPERM', path });
  });
  t.mock.method(fs, 'renameSync', (from: PathLike, to: PathLike) => {
    const [moved, replaced] = [idAt(from), idAt(to)];
    renameSync(from, to);
    if (!moved) return;
    ids.set(moved.file, replaced?.id ?? ++lastId);
    // Kept open, or the system could give its real id to a new file, which would inherit the pretended one.
    if (process.platform !== 'win32') held.push(fs.openSync(to, 'r'));
  });
  syncBuiltinESMExports();
  t.after(() => {
    for (const file of held) fs.closeSync(file);
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}
