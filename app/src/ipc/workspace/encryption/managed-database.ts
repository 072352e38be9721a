import { existsSync } from 'node:fs';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { type DatabaseFile, runDatabaseJob } from '../../../db/backup/database-jobs.ts';
import { isDatabaseDamage } from '../../../db/database-damage.ts';
import { hasLostStart } from '../../../db/first-page.ts';
import { fitsOtherPages } from '../../../db/sealed-pages.ts';
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import type { Refusal } from '../../../shared/channels/outcome.ts';
import { QelError } from '../../../shared/errors.ts';
import { setForeignJournalsAside } from '../recovery/replaced-database.ts';
import { assertNoPendingRestore } from '../recovery/restore-recovery.ts';
import { assertWorkspaceDatabaseAccess } from '../workspace-maintenance-coordinator.ts';
import { hasCaseDbSecurityIntent, isDatabaseInChange, readCaseDbSecurityIntent } from './change-journal.ts';
import { getRuntimeCaseDbPassphrase, setRuntimeCaseDbPassphrase } from './runtime-passphrase.ts';
import { readCaseDbSecurityConfig } from './security-config.ts';
import { completeCaseDbSecurityRecovery } from './settle-change.ts';

export interface CaseDbFile {
  readonly dataDir: string;
  readonly dbPath: string;
}

type Unlocking = CaseDbFile & { readonly passphrase: string };

/** The one way to open the case database, encrypted or not. */
export function openManagedCaseDatabase({ dataDir, dbPath }: CaseDbFile): Database {
  assertNoPendingRestore(dataDir);
  const fileMustExist = isDatabaseInChange(readCaseDbSecurityIntent(dataDir));
  if (!readCaseDbSecurityConfig(dataDir).enabled) return openSqliteDatabase(dbPath, { fileMustExist });
  const key = getRuntimeCaseDbPassphrase();
  try {
    if (key) return openSqliteDatabase(dbPath, { key, fileMustExist });
  } catch (error) {
    if (isDatabaseDamage(error)) throw error;
    if (isFirstPageDamaged({ dataDir, dbPath, key })) throw firstPageDamaged(error);
    throw databaseLocked('The case database passphrase is missing or incorrect.', error);
  }
  // To ask for the passphrase would be a dead end.
  if (isFirstPageDamaged({ dataDir, dbPath, key })) throw firstPageDamaged();
  throw databaseLocked('The case database is encrypted and must be unlocked first.');
}

const firstPageDamaged = (cause?: unknown): QelError =>
  new QelError('SQLITE_CORRUPT', 'The first page of the case database is damaged.', { cause });

/**
 * SQLite refuses the right passphrase, too, if the first page is damaged. Without a passphrase, this finds only a page
 * whose start is lost. Call it only while the database is closed. Returns false during a change of the encryption, which
 * has a copy of the database.
 */
export function isFirstPageDamaged({ dataDir, dbPath, key }: CaseDbFile & DatabaseFile): boolean {
  if (hasCaseDbSecurityIntent(dataDir)) return false;
  try {
    return key === null ? hasLostStart(dbPath) : fitsOtherPages(dbPath, key);
  } catch {
    return false; // A file that can't be read needn't be damaged.
  }
}

export const databaseLocked = (message: string, cause?: unknown): QelError =>
  new QelError('QEL_DB_LOCKED', message, { cause });

const MIN_CASE_DB_PASSPHRASE_LENGTH = 8;

const controlCharacters: Refusal = {
  ok: false,
  error: 'The database passphrase cannot contain control characters.',
};
const hasControlCharacter = (passphrase: string): boolean => /[^ -~\x80-\uffff]/.test(passphrase);

/** The rules for a new passphrase. It is used exactly as typed. */
export function validateNewCaseDbPassphrase(
  passphrase: string,
): { readonly ok: true; readonly passphrase: string } | Refusal {
  if (!passphrase.trim() || passphrase.length < MIN_CASE_DB_PASSPHRASE_LENGTH) {
    return { ok: false, error: 'The database passphrase must be at least 8 characters.' };
  }
  return hasControlCharacter(passphrase) ? controlCharacters : { ok: true, passphrase };
}

type Refused = Refusal & { readonly enabled: true };
type Verified = { readonly ok: true; readonly enabled: boolean; readonly isDamaged?: true } | Refused;

/** Whether the encrypted database is gone, so that no passphrase can be checked. */
export const isCaseDatabaseMissing = ({ dataDir, dbPath }: CaseDbFile): boolean =>
  readCaseDbSecurityConfig(dataDir).enabled && !hasCaseDbSecurityIntent(dataDir) && !existsSync(dbPath);

const missing: Refused = {
  ok: false,
  enabled: true,
  error: 'The case database is missing. Ask a QEL administrator to restore a backup.',
};

/** Tries the passphrase on the database. */
export async function verifyCaseDbPassphrase({ dataDir, dbPath, passphrase }: Unlocking): Promise<Verified> {
  if (!readCaseDbSecurityConfig(dataDir).enabled) return { ok: true, enabled: false };
  if (!passphrase) return { ok: false, enabled: true, error: 'A database passphrase is required.' };
  if (hasControlCharacter(passphrase)) return { ...controlCharacters, enabled: true };
  if (isCaseDatabaseMissing({ dataDir, dbPath })) return missing;
  if (getRuntimeCaseDbPassphrase() === null) setForeignJournalsAside(dataDir);
  try {
    await runDatabaseJob('openDatabase', { dbPath, key: passphrase });
    return { ok: true, enabled: true };
  } catch (error) {
    // Only the right passphrase gets as far as a damaged page. The start-up then sets the database aside.
    const isClosed = getRuntimeCaseDbPassphrase() === null;
    const isDamaged =
      isDatabaseDamage(error) || (isClosed && isFirstPageDamaged({ dataDir, dbPath, key: passphrase }));
    if (isDamaged) return { ok: true, enabled: true, isDamaged };
    return { ok: false, enabled: true, error: 'The database passphrase is incorrect.' };
  }
}

export type Unlocked =
  { readonly ok: true; readonly enabled: boolean; readonly warning: string | null } | Refused;

/**
 * Keeps a passphrase that opens the database, for as long as this process runs or until someone signs out. The first
 * unlock after an interrupted change of the encryption settles that change.
 */
export async function unlockCaseDatabase(unlocking: Unlocking): Promise<Unlocked> {
  const { dataDir, passphrase } = unlocking;
  assertWorkspaceDatabaseAccess(dataDir);
  const verified = await verifyCaseDbPassphrase(unlocking);
  if (!verified.ok) return verified;
  if (!verified.enabled) return { ...verified, warning: null };
  assertWorkspaceDatabaseAccess(dataDir); // A change that has begun meanwhile must not be settled from here.
  setRuntimeCaseDbPassphrase(passphrase);
  // The safety snapshot of an interrupted change may be the last good copy.
  if (verified.isDamaged) return { ok: true, enabled: true, warning: null };
  return { ...verified, ...(await completeCaseDbSecurityRecovery(dataDir)) };
}

/** While a damaged or missing database waits to be replaced, the passphrase may be for its successor. */
export async function prepareRecoveredCaseDatabasePassphrase(
  unlocking: Unlocking,
): Promise<Unlocked & { readonly recoveryPrepared?: boolean }> {
  if (!readCaseDbSecurityConfig(unlocking.dataDir).enabled) {
    return { ok: true, enabled: false, warning: null, recoveryPrepared: false };
  }
  if (existsSync(unlocking.dbPath)) return unlockCaseDatabase(unlocking);
  assertWorkspaceDatabaseAccess(unlocking.dataDir);
  const validated = validateNewCaseDbPassphrase(unlocking.passphrase);
  if (!validated.ok) return { ...validated, enabled: true };
  setRuntimeCaseDbPassphrase(unlocking.passphrase);
  return { ok: true, enabled: true, warning: null, recoveryPrepared: true };
}
