import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { InventorySummary, PublicationJournalEntry } from './staging-types.ts';

interface InventoryEntry {
  readonly relativePath: string;
  readonly sha256: string;
  readonly sizeBytes: number;
}

/** Whether a published folder still matches its journal's inventory. Hashes every file. */
export async function compareDirectoryPublication(
  { finalPath, entryCount, inventorySha256, inventoryDigestScheme }: PublicationJournalEntry,
  hashFile: (path: string) => Promise<{ readonly hash: string; readonly sizeBytes: number }>,
  describeInventory: (entries: readonly InventoryEntry[]) => InventorySummary,
): Promise<boolean> {
  const found = await readdir(finalPath, { recursive: true, withFileTypes: true });
  const files = found.filter((entry) => !entry.isDirectory());
  if (files.length !== entryCount || !files.every((entry) => entry.isFile())) return false;
  const entries: InventoryEntry[] = [];
  for (const { parentPath, name } of files) {
    const path = join(parentPath, name);
    const { hash: sha256, sizeBytes } = await hashFile(path);
    entries.push({ relativePath: relative(finalPath, path).replaceAll(sep, '/'), sha256, sizeBytes });
  }
  const now = describeInventory(entries);
  return now.inventorySha256 === inventorySha256 && now.inventoryDigestScheme === inventoryDigestScheme;
}
