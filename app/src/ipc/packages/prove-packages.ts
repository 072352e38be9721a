import { lstatSync } from 'node:fs';
import { dirname, isAbsolute, join, normalize } from 'node:path';
import type { CasePackage } from '../../shared/cases/case-bundle.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { MANIFEST_JSON_PATH } from '../../shared/packages/manifest.ts';
import {
  type FileJobOptions,
  getFileJobAuthority,
  isInside,
  isNameTaken,
  type ProvenPackages,
  runFileJob,
  stampPackageInChunks,
  supportsHardLinks,
  targetPathKey,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { localPathOf } from '../../utils/storage/managed-storage.ts';
import { readPackageFolder } from './unchanged-package.ts';
import { isPackageZip } from './verify-package-zip.ts';

type Recorded = Pick<CasePackage, 'filePath' | 'packageHash' | 'sizeBytes'>;

/** By stamp, what packages were found to be: a purge that is put off doesn't read them again. */
const identities = new Map<string, string>();

/** Finds out which of the packages are still where they were saved. Those within the workspace need no proof. */
export async function provePackages(
  dataDir: string,
  packages: readonly Recorded[],
  options: Pick<FileJobOptions, 'operationId'> = {},
): Promise<ProvenPackages> {
  const proven = new Map<string, string>();
  const byPath = Map.groupBy(packages, ({ filePath }) => normalize(localPathOf(filePath, dataDir)));
  for (const [path, recorded] of byPath) {
    try {
      if (!isAbsolute(path) || isInside(dataDir, path) || !mayBePackage(path)) continue;
      const stamp = await stampPackageInChunks(path);
      const identity = await identify(path, stamp, options);
      if (recorded.some((one) => identityOf(one) === identity)) proven.set(targetPathKey(path), stamp);
    } catch (error) {
      if (codeOf(error) === 'FILE_JOB_CANCELED') throw error;
      logFor('packages').warn('A package could not be read, so a purge would leave it.', {
        path,
        error: messageOf(error),
      });
    }
  }
  return proven;
}

/** Keeps a record that names a whole drive from having all its files listed. */
function mayBePackage(path: string): boolean {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  return Boolean(stats?.isFile() || (stats?.isDirectory() && isNameTaken(join(path, MANIFEST_JSON_PATH))));
}

/** A ZIP is known by its hash, a folder by the size of what its manifest lists. */
const identityOf = ({ packageHash, sizeBytes }: Recorded): string => packageHash ?? String(sizeBytes);

async function identify(path: string, stamp: string, options: FileJobOptions): Promise<string | null> {
  const identity = identities.get(stamp) ?? (await readIdentity(path, options));
  if (identity !== null) identities.set(stamp, identity);
  return identity;
}

async function readIdentity(path: string, options: FileJobOptions): Promise<string | null> {
  const isFolder = lstatSync(path).isDirectory();
  if (!isFolder && !(await isPackageZip(path))) return null;
  // A purge leaves what is on a FAT drive, as many a large package is.
  if (!supportsHardLinks(dirname(path))) return null;
  if (!isFolder) {
    // Shown in File activity, unless nobody has asked for the purge.
    const broadcast = getFileJobAuthority() !== null;
    return (await runFileJob('hashFile', { filePath: path }, { ...options, broadcast })).hash;
  }
  const sizeBytes = await readPackageFolder(path);
  return sizeBytes === null ? null : String(sizeBytes);
}
