import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import { codeOf } from '../../shared/errors.ts';
import { isInside, isSamePath } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { isForeignShare, isInEvidenceRoot } from '../../utils/storage/managed-storage.ts';
import { isSetAsideByReset } from '../workspace/recovery/workspace-reset.ts';

const MAX_REVEALABLE_PATHS = 256;
const REMEMBER_MS = 24 * 60 * 60_000;

/** When each output of this process was last published, in the order first published. */
const rememberedAt = new Map<string, number>();

/** The members of the handler context that tell which paths are the workspace's own. */
interface Workspace {
  readonly dataDir: string;
  readonly settings: { getConfiguredEvidenceRoot(): string };
  readonly caseDb: { ensureDb(): Pick<QelDb, 'isEvidencePathRecorded' | 'isPackagePath'> };
}

export const normalizeRevealablePath = (path: string): string => path.trim() && resolve(path.trim());

/** Lets the page show a published output in the file manager for 24 hours. */
export function rememberRevealablePath(path: string): string {
  const key = normalizeRevealablePath(path);
  if (key) rememberedAt.set(key, Date.now());
  prune();
  return key;
}

export function isRecentlyRevealablePath(path: string): boolean {
  prune();
  return rememberedAt.has(normalizeRevealablePath(path));
}

/**
 * Whether the file manager may show this path: evidence, an export, a package or a recent output. One that is
 * missing passes, too, so that the user is told; whether any other path exists, nobody learns.
 */
export function canRevealLocalPath({ dataDir, settings, caseDb }: Workspace, candidatePath: string): boolean {
  const path = normalizeRevealablePath(candidatePath);
  if (!path || [candidatePath, path].some((form) => isForeignShare(form, dataDir))) return false;
  const folders = [settings.getConfiguredEvidenceRoot(), join(dataDir, 'exports')];
  if (folders.some((folder) => isSamePath(folder, path) || isInside(folder, path))) return true;
  // What came in before a change of the evidence root lies in the former one.
  if (isInEvidenceRoot(dataDir, path) && !isSetAsideByReset(path)) return true;
  try {
    const db = caseDb.ensureDb();
    if (db.isPackagePath(path)) return true;
    // If the former root is gone as a whole, only the record tells that this was an original.
    if (isInside(dataDir, path) && !existsSync(path) && db.isEvidencePathRecorded(path)) return true;
  } catch (error) {
    logFor('files').warn('Recorded paths could not be read.', { code: codeOf(error) });
  }
  return isRecentlyRevealablePath(path);
}

function prune(): void {
  for (const [key, time] of rememberedAt) if (Date.now() - time > REMEMBER_MS) rememberedAt.delete(key);
  for (const key of rememberedAt.keys())
    if (rememberedAt.size > MAX_REVEALABLE_PATHS) rememberedAt.delete(key);
}
