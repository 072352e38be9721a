/*
 * Turns the encryption of a closed case database on or off by having a database job rewrite the
 * file under another key. The journal is moved on before and after the rewrite, so that after a
 * crash the next start can tell how far the change came. Both directions end in
 * `validation-pending` and leave the journal in place, since the new database has yet to be
 * opened.
 */
import { join } from 'node:path';
import { runDatabaseJob } from '../../../db/backup/database-jobs.ts';
import { requireEncryption } from '../../../db/sqlite-driver.ts';
import { removeFileSync } from '../../../utils/files/index.ts';
import { REPLACEMENT } from '../workspace-folders.ts';
import { type CaseDbSecuritySnapshotRef, writeCaseDbSecurityIntent } from './change-journal.ts';
import { type CaseDbFile, databaseLocked, validateNewCaseDbPassphrase } from './managed-database.ts';
import {
  getRuntimeCaseDbPassphrase,
  lockCaseDatabaseSession,
  setRuntimeCaseDbPassphrase,
} from './runtime-passphrase.ts';
import {
  readCaseDbSecurityConfig,
  removeCaseDbSecurityConfig,
  writeCaseDbSecurityConfig,
} from './security-config.ts';

type EncryptionRequest = CaseDbFile & {
  /**
   * The new passphrase when encrypting. When decrypting it is the current one, and may be empty if
   * this process already holds it.
   */
  readonly passphrase: string;
  readonly snapshot: CaseDbSecuritySnapshotRef;
};

/** Encrypts the closed database. Afterwards this process holds the passphrase. A failure leaves the journal as it is. */
export async function encryptCaseDatabase(request: EncryptionRequest): Promise<void> {
  const { dataDir, dbPath, passphrase, snapshot } = request;
  requireEncryption();
  const validated = validateNewCaseDbPassphrase(passphrase);
  if (!validated.ok) throw new Error(validated.error);
  if (readCaseDbSecurityConfig(dataDir).enabled) throw new Error('Database encryption is already enabled.');

  // Comes after the checks, so a refused request leaves the journal untouched, and before the
  // rewrite, so a crash during it is noticed.
  writeCaseDbSecurityIntent(dataDir, { operation: 'enable', phase: 'prepared', snapshot });
  removeFileSync(join(dataDir, REPLACEMENT)); // It names the database by what the change replaces.
  await runDatabaseJob('rekeyDatabase', { dbPath, key: null, newKey: passphrase });
  // Written before the config: if the process dies between the two, the journal tells that the
  // file is already encrypted although the config doesn't.
  writeCaseDbSecurityIntent(dataDir, { phase: 'rekeyed' });
  writeCaseDbSecurityConfig(dataDir);
  setRuntimeCaseDbPassphrase(passphrase);
  writeCaseDbSecurityIntent(dataDir, { phase: 'validation-pending' });
}

/** Decrypts the closed database, and forgets the passphrase in this process. */
export async function decryptCaseDatabase(request: EncryptionRequest): Promise<void> {
  const { dataDir, dbPath, passphrase, snapshot } = request;
  if (!readCaseDbSecurityConfig(dataDir).enabled) throw new Error('Database encryption is already disabled.');
  // A passphrase given with the request wins over the one held since the unlock.
  const key = passphrase || getRuntimeCaseDbPassphrase();
  if (!key) throw databaseLocked('Unlock the case database before disabling encryption.');

  writeCaseDbSecurityIntent(dataDir, { operation: 'disable', phase: 'prepared', snapshot });
  removeFileSync(join(dataDir, REPLACEMENT));
  await runDatabaseJob('rekeyDatabase', { dbPath, key, newKey: '' });
  writeCaseDbSecurityIntent(dataDir, { phase: 'rekeyed' });
  removeCaseDbSecurityConfig(dataDir);
  // The file is plain by now, so the passphrase held for it has no further use.
  lockCaseDatabaseSession();
  writeCaseDbSecurityIntent(dataDir, { phase: 'validation-pending' });
}
