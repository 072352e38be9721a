import { join } from 'node:path';
import type { CaseDbSecurityConfig } from '../../../shared/backup/encryption.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { readJson, removeFileSync, writeJsonAtomically } from '../../../utils/files/index.ts';
import { SECURITY_CONFIG } from '../workspace-folders.ts';

/** The file says to every process that uses the folder whether the case database is encrypted. */
export const getCaseDbSecurityFilePath = (dataDir: string): string => join(dataDir, SECURITY_CONFIG);

/** A file that is missing or broken reads as "not encrypted". */
export function readCaseDbSecurityConfig(dataDir: string): CaseDbSecurityConfig {
  const stored = readRecord(readJson(getCaseDbSecurityFilePath(dataDir)));
  return {
    enabled: stored.enabled === true,
    version: Number(stored.version) || 1,
    cipher: readText(stored.cipher) || 'sqleet',
    scope: 'case-db',
    encryptedAt: readText(stored.encryptedAt) || null,
    updatedAt: readText(stored.updatedAt) || null,
  };
}

/** Declares the database encrypted. A restore passes on since when. */
export function writeCaseDbSecurityConfig(
  dataDir: string,
  { encryptedAt }: { readonly encryptedAt?: string | null } = {},
): CaseDbSecurityConfig {
  const now = isoNow();
  writeJsonAtomically(getCaseDbSecurityFilePath(dataDir), {
    version: 1,
    enabled: true,
    scope: 'case-db',
    cipher: 'sqleet',
    encryptedAt: encryptedAt || now,
    updatedAt: now,
  });
  return readCaseDbSecurityConfig(dataDir);
}

/** Declares the database plain. */
export const removeCaseDbSecurityConfig = (dataDir: string): void =>
  removeFileSync(getCaseDbSecurityFilePath(dataDir));
