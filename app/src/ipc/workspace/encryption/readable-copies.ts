import { promises } from 'node:fs';
import { join } from 'node:path';
import { isReadableDatabase } from '../../../db/first-page.ts';
import { SAFETY_GROUP } from '../recovery/restore-recovery.ts';
import { CASE_DB } from '../workspace-folders.ts';

/** The groups of folders that keep earlier databases: before each restore, and damaged ones. */
const GROUPS = [SAFETY_GROUP, '_corrupt_db'];

/** Tells where readable copies of the database remain after it was encrypted; null without any. */
export async function describeReadableCopies(dataDir: string): Promise<string | null> {
  const found: string[] = [];
  for (const group of GROUPS) {
    const folder = join(dataDir, group);
    if (await holdsReadableCopy(folder)) found.push(folder);
  }
  return found.length
    ? `Readable copies of the case database from before its encryption remain in ${found.join(' and ')}. Before you delete them, make sure that any evidence files beside them are no longer needed.`
    : null;
}

async function holdsReadableCopy(group: string): Promise<boolean> {
  for (const entry of await promises.readdir(group, { withFileTypes: true }).catch(() => [])) {
    if (entry.isDirectory() && (await isReadableDatabase(join(group, entry.name, CASE_DB)))) return true;
  }
  return false;
}
