/** Reads an extracted archive. Runs in a worker, since the inventory may name a hundred thousand files. */
import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isNameTaken } from '../../../utils/files/index.ts';
import {
  getCaseDbSecurityFilePath,
  readCaseDbSecurityConfig,
} from '../../workspace/encryption/security-config.ts';
import { CASE_DB } from '../../workspace/workspace-folders.ts';
import { verifyFileInventory, verifyHashedFileInventory } from '../file-inventory.ts';
import type { BackupDescription, RestoreFileJobs } from './restore-file-jobs.ts';

const META_FILE = 'backup_meta.json';

export async function describeBackup({
  folder,
  hashesPaths,
}: RestoreFileJobs['describeBackup']['payload']): Promise<BackupDescription> {
  if (!lstatSync(join(folder, CASE_DB), { throwIfNoEntry: false })?.isFile()) {
    throw new Error(
      'Backup archive does not use the required QEL root layout (qel.sqlite must be at the archive root).',
    );
  }
  // Archives of the first versions have no metadata.
  const { inventory, ...meta } = readRecord(
    readGivenJson(join(folder, META_FILE), 'Backup metadata is invalid'),
  );
  const formatVersion = readFormatVersion(meta.formatVersion);
  if (formatVersion >= 2) {
    if (meta.complete !== true) throw new Error('Backup metadata marks this archive as incomplete.');
    const allowedExtra = [META_FILE];
    if (formatVersion < 4) await verifyFileInventory(folder, inventory, { allowedExtra });
    else {
      const hashes = readExtractedHashes(hashesPaths);
      await verifyHashedFileInventory(folder, inventory, { allowedExtra, hashes });
    }
  }

  const securityPath = getCaseDbSecurityFilePath(folder);
  readGivenJson(securityPath, 'Backup database security metadata is invalid');
  if (readRecord(meta.dbEncryption).enabled === true && !isNameTaken(securityPath)) {
    throw new Error('Encrypted backup is missing its database security metadata.');
  }
  return { folder, formatVersion, meta, security: readCaseDbSecurityConfig(folder) };
}

/** What the extraction hashed while it wrote the files, by their paths in the archive. */
export const readExtractedHashes = (hashesPaths: readonly string[]): ReadonlyMap<string, string> =>
  new Map(hashesPaths.flatMap((path) => JSON.parse(readFileSync(path, 'utf8'))));

/** Counting text as "no version" would skip every check of an archive that claims to be newer. */
function readFormatVersion(given: unknown): number {
  if (given === undefined) return 0;
  if (typeof given === 'number') return given;
  throw new Error('Backup metadata is invalid: formatVersion is not a number.');
}

/** Returns null for a file that the archive lacks. */
function readGivenJson(file: string, fault: string): unknown {
  if (!isNameTaken(file)) return null;
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error(`${fault}: ${messageOf(error)}`, { cause: error });
  }
}
