import fs, { type BigIntStats, type PathLike, type RmOptions } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import type { TestContext } from 'node:test';

const LIMIT_BYTES = 2 ** 32;

/**
 * Makes files behave as on FAT until the test ends: hard links fail, no file reaches 4 GiB, and a file's id belongs to
 * its directory entry.
 * A file that is renamed onto another takes over the other's id. Worker threads still see the real ids, so a file
 * that a worker reads must not have been renamed before its identity is compared with the host's.
 */
export function pretendFatVolume(t: TestContext): void {
  const renamed = new Map<bigint, { readonly id: bigint; readonly path: PathLike }>();
  const held: number[] = [];
  let lastId = 2n ** 60n;
  const { lstatSync, renameSync, rmSync } = fs;
  const fileAt = (path: PathLike) => lstatSync(path, { bigint: true, throwIfNoEntry: false })?.ino;
  /** The pretended id, unless the renamed file is gone and the system has given its real id to another. */
  function pretendedId(file: bigint): bigint | undefined {
    const known = renamed.get(file);
    return known && fileAt(known.path) === file ? known.id : undefined;
  }
  const idAt = (path: PathLike) => {
    const file = fileAt(path);
    return file === undefined ? undefined : { file, id: pretendedId(file) ?? file };
  };

  for (const name of ['lstatSync', 'statSync', 'fstatSync'] as const) {
    const read = fs[name] as (...given: unknown[]) => BigIntStats | undefined;
    t.mock.method(fs, name, (...given: unknown[]) => {
      const found = read(...given);
      const id = found && pretendedId(found.ino);
      return id ? Object.assign(found, { ino: id }) : found;
    });
  }
  t.mock.method(fs, 'linkSync', (path: PathLike) => {
    throw Object.assign(new Error('EPERM: operation not permitted, link'), { code: 'EPERM', path });
  });
  const { truncate } = fs.promises;
  t.mock.method(fs.promises, 'truncate', async (path: PathLike, length: number) => {
    if (length >= LIMIT_BYTES)
      throw Object.assign(new Error('EFBIG: file too large'), { code: 'EFBIG', path });
    return truncate(path, length);
  });
  t.mock.method(fs, 'rmSync', (path: PathLike, options?: RmOptions) => {
    const file = fileAt(path);
    rmSync(path, options);
    if (file !== undefined) renamed.delete(file);
  });
  t.mock.method(fs, 'renameSync', (from: PathLike, to: PathLike) => {
    const [moved, replaced] = [idAt(from), idAt(to)];
    renameSync(from, to);
    if (replaced) renamed.delete(replaced.file);
    if (!moved) return;
    renamed.set(moved.file, { id: replaced?.id ?? ++lastId, path: to });
    // Kept open, or a new file at the same path could get the real id. Windows refuses to replace open files.
    if (process.platform !== 'win32') held.push(fs.openSync(to, 'r'));
  });
  syncBuiltinESMExports();
  t.after(() => {
    for (const file of held) fs.closeSync(file);
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}
