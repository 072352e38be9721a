import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { readList } from '../../../shared/values/read.ts';
import type { ExtractedBackup } from './backup-part.ts';

/** Throws the message if an archive of this format version or a later one lacks the folder, or doesn't name it. */
export function demandFolder(
  { folder, formatVersion, meta }: ExtractedBackup,
  name: string,
  { since, missing }: { readonly since: number; readonly missing: string },
): void {
  if (formatVersion < since) return;
  const isThere = lstatSync(join(folder, name), { throwIfNoEntry: false })?.isDirectory();
  if (!isThere || !readList(meta.includes).includes(name)) throw new Error(missing);
}
