/** What the first pages of a database file tell without opening the database. */
import { mkdtempSync, promises, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '../shared/errors.ts';
import { removeTreeSync } from '../utils/files/index.ts';
import { getQelTempRoot } from '../utils/qel-temp-root.ts';
import { readStart } from './read-start.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';

const PLAIN_HEADER = Buffer.from('SQLite format 3\0');
const LARGEST_PAGE = 65_536;
/** SQLite writes the first tables' definitions near the start of the file. */
const SCHEMA_AREA = 1024 * 1024;

/** Whether the file is an unencrypted database. An encrypted one begins with random bytes. Throws if it can't be read. */
export function isPlainDatabase(path: string): boolean {
  try {
    return readStart(path, PLAIN_HEADER.length).equals(PLAIN_HEADER);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false;
    throw error;
  }
}

/** The file format's fractions of a page, in bytes 21 to 23. They are never encrypted. */
const FRACTIONS = Buffer.of(64, 32, 32);

/** As much of a first page as `identityOf` reads. */
export const IDENTITY_BYTES = 72;

/**
 * Tells databases apart by the start of their first page, in the file or in a journal: an encrypted one by its salt, which
 * a new passphrase changes, and a plain one by its application id. Returns null if this is no first page.
 */
export function identityOf(start: Buffer): string | null {
  if (start.length < IDENTITY_BYTES || !start.subarray(21, 24).equals(FRACTIONS)) return null;
  const isPlain = start.indexOf(PLAIN_HEADER) === 0;
  return isPlain ? start.toString('hex', 68, 72) : start.toString('hex', 0, 16);
}

/**
 * Whether the start of the file is overwritten, so that no passphrase opens it. An encrypted one has lost its salt, too.
 * False beside a journal, which may hold the first page. Call it only while this process has the database closed.
 */
export function hasLostStart(path: string): boolean {
  const isThere = (ending: string) => statSync(path + ending, { throwIfNoEntry: false })?.size;
  if (!isThere('') || isThere('-wal') || isThere('-journal')) return false;
  return !readStart(path, 24).subarray(21).equals(FRACTIONS);
}

/** Whether anyone can read the file, even if its header is damaged and no longer tells. False for a missing file. */
export async function isReadableDatabase(path: string): Promise<boolean> {
  const file = await promises.open(path).catch(() => null);
  if (!file) return false;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SCHEMA_AREA), 0, SCHEMA_AREA, 0);
    const start = buffer.subarray(0, bytesRead);
    return start.indexOf(PLAIN_HEADER) === 0 || start.includes('CREATE TABLE');
  } finally {
    await file.close();
  }
}

/**
 * Throws if the passphrase can't be the database's. Opening a half-written database with a wrong one would make SQLite
 * discard its rollback journal, and with it the only way back, so this opens a copy of the first page.
 */
export function provePassphrase(path: string, key: string): void {
  const folder = mkdtempSync(join(getQelTempRoot(), 'qel-passphrase-'));
  try {
    const copy = join(folder, 'first-page.sqlite');
    writeFileSync(copy, readStart(path, LARGEST_PAGE));
    openSqliteDatabase(copy, { key }).close();
  } catch (error) {
    // The right passphrase finds the copy damaged, because its other pages are missing.
    if (codeOf(error) !== 'SQLITE_CORRUPT') throw error;
  } finally {
    removeTreeSync(folder);
  }
}
