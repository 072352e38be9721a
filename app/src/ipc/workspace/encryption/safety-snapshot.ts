import type { EncryptionOperation } from '../../../shared/backup/encryption.ts';
import { type CaseDbSecuritySnapshotRef, writeCaseDbSecurityIntent } from './change-journal.ts';
import type { CaseDbFile } from './managed-database.ts';
import { getRuntimeCaseDbPassphrase } from './runtime-passphrase.ts';
import { runSnapshotJob } from './safety-snapshot-jobs.ts';
import { readCaseDbSecurityConfig } from './security-config.ts';
import { completeCaseDbSecurityRecovery, type SettledChange } from './settle-change.ts';
import { newSafetyDir } from './snapshot-files.ts';

/**
 * Begins an encryption change: writes its journal, then copies the open database and its security config. After a
 * failure, abandon the change.
 */
export async function createSafetySnapshot({
  dataDir,
  dbPath,
  operation,
}: CaseDbFile & { readonly operation: EncryptionOperation }): Promise<CaseDbSecuritySnapshotRef> {
  const safetyDir = newSafetyDir(dataDir, operation);
  const containsPlaintext = operation === 'enable';
  const snapshot = { safetyDir, manifestSha256: null, expectedPreState: null, containsPlaintext };
  writeCaseDbSecurityIntent(dataDir, { exclusive: true, operation, phase: 'snapshot', snapshot });
  const key = readCaseDbSecurityConfig(dataDir).enabled ? getRuntimeCaseDbPassphrase() : null;
  return runSnapshotJob('create', { dataDir, dbPath, key, operation, safetyDir });
}

/** Puts the database back as it was before the change, and settles the change. The database must be closed. */
export async function restoreSafetySnapshot(
  restore: CaseDbFile & { readonly snapshot: CaseDbSecuritySnapshotRef },
): Promise<SettledChange> {
  await runSnapshotJob('restore', restore);
  return completeCaseDbSecurityRecovery(restore.dataDir);
}
