import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { driverName, openSqliteDatabase, supportsEncryption } from '../../../db/sqlite-driver.ts';
import type { CaseDbEncryptionStatus } from '../../../shared/backup/encryption.ts';
import type { Refusal } from '../../../shared/channels/outcome.ts';
import { QelError } from '../../../shared/errors.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { readJson } from '../../../utils/files/index.ts';
import { assertNoPendingRestore } from '../recovery/restore-recovery.ts';
import { getCaseDbDeviceUnlockStatus } from './device-unlock.ts';

/** Exists only while the case database is encrypted, and says so to every process that uses the folder. */
export const getCaseDbSecurityFilePath = (dataDir: string): string => join(dataDir, 'qel-db-security.json');

/** Exists while a change of the encryption is under way or was interrupted. */
export const getCaseDbSecurityIntentPath = (dataDir: string): string =>
  join(dataDir, 'qel-db-security-intent.json');

/** Whether a file that looks like no database at all may be a healthy encrypted one. */
export const mayBeEncrypted = (dataDir: string): boolean =>
  existsSync(getCaseDbSecurityFilePath(dataDir)) || existsSync(getCaseDbSecurityIntentPath(dataDir));

interface CaseDbFile {
  readonly dataDir: string;
  readonly dbPath: string;
}

/** The passphrase that unlocked this process. It is kept in memory only. */
let runtimePassphrase: string | null = null;

export const getRuntimeCaseDbPassphrase = (): string | null => runtimePassphrase;

/** Forgets the passphrase. Close the database first. */
export function lockCaseDatabaseSession(): void {
  runtimePassphrase = null;
}

/** A file that is missing or broken reads as "not encrypted". */
function readCaseDbSecurityConfig(dataDir: string) {
  const stored = readRecord(readJson(getCaseDbSecurityFilePath(dataDir)));
  return {
    enabled: stored.enabled === true,
    version: Number(stored.version) || 1,
    cipher: readText(stored.cipher) || 'sqleet',
    scope: 'case-db' as const,
    encryptedAt: readText(stored.encryptedAt) || null,
    updatedAt: readText(stored.updatedAt) || null,
  };
}

export function getCaseDbEncryptionStatus(dataDir: string): CaseDbEncryptionStatus {
  const config = readCaseDbSecurityConfig(dataDir);
  const runtimeKeyLoaded = runtimePassphrase !== null;
  const isChanging = existsSync(getCaseDbSecurityIntentPath(dataDir));
  return {
    ...config,
    unlocked: !config.enabled || runtimeKeyLoaded,
    runtimeKeyLoaded,
    driver: driverName,
    supportsEncryption,
    deviceRemember: getCaseDbDeviceUnlockStatus(),
    recoveryPending: isChanging,
    recoveryUnreadable: isChanging,
    recoveryOperation: null,
    recoveryPhase: null,
    snapshotCleanupPending: false,
    snapshotContainsPlaintext: false,
    recoveryWarning: null,
  };
}

/** The one way to open the case database, encrypted or not. */
export function openManagedCaseDatabase({ dataDir, dbPath }: CaseDbFile): Database {
  assertNoPendingRestore(dataDir);
  if (!readCaseDbSecurityConfig(dataDir).enabled) return openSqliteDatabase(dbPath);
  if (!runtimePassphrase) throw locked('The case database is encrypted and must be unlocked first.');
  try {
    return openSqliteDatabase(dbPath, { key: runtimePassphrase });
  } catch (error) {
    throw locked('The case database passphrase is missing or incorrect.', error);
  }
}

const locked = (message: string, cause?: unknown) => new QelError('QEL_DB_LOCKED', message, { cause });

type Verified = { readonly ok: true; readonly enabled: boolean } | (Refusal & { readonly enabled: true });

function verifyCaseDbPassphrase(file: CaseDbFile & { readonly passphrase: string }): Verified {
  const { dataDir, dbPath, passphrase } = file;
  if (!readCaseDbSecurityConfig(dataDir).enabled) return { ok: true, enabled: false };
  const refuse = (error: string) => ({ ok: false, enabled: true, error }) as const;
  if (!passphrase) return refuse('A database passphrase is required.');
  if (/[^ -~\x80-\uffff]/.test(passphrase)) {
    return refuse('The database passphrase cannot contain control characters.');
  }
  try {
    openSqliteDatabase(dbPath, { readonly: true, key: passphrase }).close();
    return { ok: true, enabled: true };
  } catch {
    return refuse('The database passphrase is incorrect.');
  }
}

/** Keeps a passphrase that opens the database, for as long as this process runs or until someone signs out. */
export function unlockCaseDatabase(file: CaseDbFile & { readonly passphrase: string }): Verified {
  const verified = verifyCaseDbPassphrase(file);
  if (verified.ok && verified.enabled) runtimePassphrase = file.passphrase;
  return verified;
}
