import { createHash } from 'node:crypto';
import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CasePackage } from '../../shared/cases/case-bundle.ts';
import { codeOf } from '../../shared/errors.ts';
import { MAX_MANIFEST_BYTES } from '../../shared/outputs/export-capacity.ts';
import { MANIFEST_JSON_PATH } from '../../shared/packages/manifest.ts';
import {
  isLeftByFileManager,
  listDeclarations,
  parseManifest,
} from '../../shared/packages/manifest-rules.ts';
import { isForeignShare } from '../../utils/storage/managed-storage.ts';
import type { ExpectedEntry } from '../outputs/entries/expected-entries.ts';
import { hashQuietly } from '../outputs/entries/expected-entries.ts';
import { verifyFolderEntriesAgainstExpected } from '../outputs/entries/verify-folder-entries.ts';

/**
 * Whether the recorded path still holds the package as it was exported: a ZIP by its recorded hash, a folder by its
 * manifest. Rejects if that can't be read.
 */
export async function isPackageUnchanged({
  filePath,
  packageHash,
  sizeBytes,
}: Pick<CasePackage, 'filePath' | 'packageHash' | 'sizeBytes'>): Promise<boolean> {
  const stats = isForeignShare(filePath) ? undefined : lstatSync(filePath, { throwIfNoEntry: false });
  if (stats?.isFile()) return stats.size === sizeBytes && (await hashQuietly(filePath)).hash === packageHash;
  return Boolean(stats?.isDirectory()) && (await readPackageFolder(filePath)) === sizeBytes;
}

/**
 * Returns the size of what the folder's manifest lists, and null unless it holds just that and what file managers leave.
 */
export async function readPackageFolder(path: string): Promise<number | null> {
  try {
    const { sizeBytes } = await verifyFolderEntriesAgainstExpected(path, readManifest(path), {
      mayHold: isLeftByFileManager,
    });
    return sizeBytes;
  } catch (error) {
    // Whatever the system refuses to read may well be the package.
    if (/^(E[A-Z]+|FILE_JOB_CANCELED)$/.test(codeOf(error)) && codeOf(error) !== 'ENOENT') throw error;
    return null;
  }
}

/** Lists the files that a folder package must hold, `manifest.json` included. */
function readManifest(folder: string): ExpectedEntry[] {
  const path = join(folder, MANIFEST_JSON_PATH);
  const { size: sizeBytes } = lstatSync(path);
  if (sizeBytes > MAX_MANIFEST_BYTES) return [];
  const bytes = readFileSync(path);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const declared = listDeclarations(parseManifest(String(bytes)));
  return [
    ...declared.map(({ declaration }) => declaration as ExpectedEntry),
    { relativePath: MANIFEST_JSON_PATH, sha256, sizeBytes },
  ];
}
