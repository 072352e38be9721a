/*
 * Lists a folder, hashes its files through the caller's function and describes the list anew, so
 * that the result can be compared with the recorded digest and its scheme.
 */
import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { describePackageEntryInventory, type ExpectedEntry } from './entry-inventory.ts';
import type { PublicationJournalEntry } from './staging-types.ts';

/** Whether a published folder still matches its journal's inventory. Hashes every file. */
export async function compareDirectoryPublication(
  { finalPath, entryCount, inventorySha256, inventoryDigestScheme }: PublicationJournalEntry,
  hashFile: (path: string) => Promise<{ readonly hash: string; readonly sizeBytes: number }>,
): Promise<boolean> {
  const found = await readdir(finalPath, { recursive: true, withFileTypes: true });
  const files = found.filter((entry) => !entry.isDirectory());
  // Checked before any hashing, so a missing or extra file ends the comparison early. A symbolic
  // link also gives false.
  if (files.length !== entryCount || !files.every((entry) => entry.isFile())) return false;
  const entries: ExpectedEntry[] = [];
  for (const { parentPath, name } of files) {
    const path = join(parentPath, name);
    const { hash: sha256, sizeBytes } = await hashFile(path);
    // On Windows `a\b` becomes `a/b`, which keeps the digest independent of the platform's
    // separator.
    entries.push({ relativePath: relative(finalPath, path).replaceAll(sep, '/'), sha256, sizeBytes });
  }
  // Failures to list or hash stay outside this block and reject, so they aren't mistaken for a
  // mismatch.
  try {
    const now = describePackageEntryInventory(entries);
    return now.inventorySha256 === inventorySha256 && now.inventoryDigestScheme === inventoryDigestScheme;
  } catch {
    return false; // A list that no package may hold can't be the recorded one.
  }
}
