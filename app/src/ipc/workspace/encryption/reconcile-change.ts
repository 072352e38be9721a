/**
 * Settles, at start-up, an encryption change that a crash interrupted. `change-journal.ts` tells what holds in each
 * phase; the database file itself tells the rest.
 *
 * - It is missing or half decrypted: the safety snapshot takes its place.
 * - It is plain, or half encrypted and rolled back by SQLite: the change is settled.
 * - It is encrypted: the first passphrase that opens it settles the change.
 */
import { existsSync } from 'node:fs';
import { runDatabaseJob } from '../../../db/backup/database-jobs.ts';
import { isDatabaseDamage } from '../../../db/database-damage.ts';
import { isPlainDatabase } from '../../../db/first-page.ts';
import { codeOf } from '../../../shared/errors.ts';
import { removeAbandonedRecords } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { removeLeftoverFolders } from '../recovery/leftover-folders.ts';
import { withWorkspaceMaintenance } from '../workspace-maintenance-coordinator.ts';
import {
  type CaseDbSecurityIntent,
  hasCaseDbSecurityIntent,
  isDatabaseInChange,
  readCaseDbSecurityIntent,
  writeCaseDbSecurityIntent,
} from './change-journal.ts';
import type { CaseDbFile } from './managed-database.ts';
import { lockCaseDatabaseSession } from './runtime-passphrase.ts';
import { runSnapshotJob } from './safety-snapshot-jobs.ts';
import {
  readCaseDbSecurityConfig,
  removeCaseDbSecurityConfig,
  writeCaseDbSecurityConfig,
} from './security-config.ts';
import { abandonCaseDbSecuritySnapshotIntent, completeCaseDbSecurityRecovery } from './settle-change.ts';

const log = logFor('main');

/**
 * For the start, before anything opens the database. A failure must end the start, unless the database is whole: with a
 * snapshot that can't be deleted, a second user could otherwise never start.
 */
export async function recoverInterruptedEncryptionChange(file: CaseDbFile): Promise<void> {
  const { dataDir, dbPath } = file;
  removeAbandonedRecords(dataDir);
  const intent = readCaseDbSecurityIntent(dataDir);
  if (intent) {
    const { operation, phase } = intent;
    try {
      const state = await withWorkspaceMaintenance(dataDir, 'database encryption recovery', () =>
        reconcileCaseDbSecurityIntent(file),
      );
      log.warn('Recovered an interrupted database encryption operation.', { operation, phase, state });
    } catch (error) {
      if (isDatabaseInChange(intent)) throw error;
      log.error('The cleanup after a database encryption operation is left to the next start.', error);
    }
  }
  // Earlier versions staged a rollback in such folders. Until the change is settled, one may hold the only database.
  if (!hasCaseDbSecurityIntent(dataDir) && existsSync(dbPath)) {
    await removeLeftoverFolders(dataDir, '.qel-db-security-restore-');
  }
}

/** Returns in which state the workspace is now, for the log, or null without a readable journal. */
export async function reconcileCaseDbSecurityIntent(file: CaseDbFile): Promise<string | null> {
  const { dataDir } = file;
  const intent = readCaseDbSecurityIntent(dataDir);
  if (!intent) return null;
  const { operation, phase } = intent;
  if (phase === 'snapshot') {
    const { warning } = await abandonCaseDbSecuritySnapshotIntent(dataDir);
    return warning ? 'snapshot-cleanup-pending' : 'snapshot-abandoned';
  }
  const isRestored = needsSnapshot(file, intent) && (await tryRestore(file, intent));
  if (isDatabaseInChange(intent) && !existsSync(file.dbPath)) {
    throw new Error(
      `The case database was lost in an interrupted encryption change, and its safety snapshot can't be used. Copy qel.sqlite from a backup into "${dataDir}", then start QEL again.`,
    );
  }
  if (isRestored && operation === 'disable') {
    await completeCaseDbSecurityRecovery(dataDir);
    return 'disable-not-committed';
  }
  if (await opensInPlainForm(file, intent)) {
    removeCaseDbSecurityConfig(dataDir);
    lockCaseDatabaseSession();
    const { warning } = await completeCaseDbSecurityRecovery(dataDir);
    const state = operation === 'enable' ? 'enable-not-committed' : 'disabled';
    return warning ? `${state}-cleanup-pending` : state;
  }
  if (!readCaseDbSecurityConfig(dataDir).enabled) writeCaseDbSecurityConfig(dataDir);
  writeCaseDbSecurityIntent(dataDir, { phase: 'recovery-awaiting-unlock' });
  return operation === 'enable' ? 'encrypted-awaiting-unlock' : 'disable-awaiting-unlock';
}

/** Whether SQLite's journal beside the database may come from the rewriting. */
const mayBeHalfRewritten = ({ dbPath }: CaseDbFile, { phase }: CaseDbSecurityIntent): boolean =>
  !['rekeyed', 'validation-pending', 'cleanup-pending'].includes(phase) && existsSync(`${dbPath}-journal`);

/**
 * SQLite can't roll back a half-decrypted database: the first page, once rewritten, no longer holds the salt of its
 * key. A half-encrypted one it can.
 */
const needsSnapshot = (file: CaseDbFile, intent: CaseDbSecurityIntent): boolean =>
  isDatabaseInChange(intent) &&
  (!existsSync(file.dbPath) || (intent.operation === 'disable' && mayBeHalfRewritten(file, intent)));

/** Returns false if the snapshot is unusable. Any other failure, such as a full disk, is for the next start to retry. */
async function tryRestore(file: CaseDbFile, { snapshot }: CaseDbSecurityIntent): Promise<boolean> {
  if (!snapshot) return false;
  try {
    await runSnapshotJob('restore', { ...file, snapshot });
    return true;
  } catch (error) {
    if (codeOf(error) !== 'QEL_DB_SECURITY_SNAPSHOT_INVALID') throw error;
    log.error('The safety snapshot of an interrupted encryption change is unusable.', error);
    return false;
  }
}

/**
 * Opens the database for writing, which rolls back what a crash left unfinished in it. A busy or unreadable file tells
 * nothing about its form, so that error is thrown.
 */
async function opensInPlainForm(file: CaseDbFile, intent: CaseDbSecurityIntent): Promise<boolean> {
  if (!mayOpenWithoutKey(file, intent)) return false;
  try {
    await runDatabaseJob('openDatabase', { dbPath: file.dbPath, key: null });
    return true;
  } catch (error) {
    if (codeOf(error) !== 'SQLITE_NOTADB' && !isDatabaseDamage(error)) throw error;
    log.warn('The case database does not open without a passphrase.', error);
    return false;
  }
}

/** Without the passphrase, SQLite would discard the journal of a half-decrypted database and keep a mixture. */
function mayOpenWithoutKey(file: CaseDbFile, intent: CaseDbSecurityIntent): boolean {
  const { dbPath } = file;
  const isHalfRewritten = mayBeHalfRewritten(file, intent);
  if (isHalfRewritten && intent.operation === 'disable') return false;
  return isPlainDatabase(dbPath) || (isHalfRewritten && isDatabaseInChange(intent) && existsSync(dbPath));
}
