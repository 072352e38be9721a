/*
 * Gathers what the user may be told about the encryption of the case database: its settings,
 * whether this process holds a passphrase, what the device remembers, and how far an interrupted
 * change has got. The status is put together afresh from the files and the runtime passphrase at
 * each call, and nothing is kept here. The journal of the change decides all the recovery fields,
 * and its phase and cleanup codes select the warning text.
 */
import { join } from 'node:path';
import { driverName, supportsEncryption } from '../../../db/sqlite-driver.ts';
import type { CaseDbEncryptionStatus } from '../../../shared/backup/encryption.ts';
import { CASE_DB } from '../workspace-folders.ts';
import {
  type CaseDbSecurityIntent,
  hasCaseDbSecurityIntent,
  readCaseDbSecurityIntent,
  UNREADABLE_ENCRYPTION_RECOVERY_WARNING,
} from './change-journal.ts';
import { getCaseDbDeviceUnlockStatus } from './device-unlock.ts';
import { isCaseDatabaseMissing } from './managed-database.ts';
import { getRuntimeCaseDbPassphrase } from './runtime-passphrase.ts';
import { readCaseDbSecurityConfig } from './security-config.ts';

const SNAPSHOT_REMAINS =
  'A restricted database safety snapshot could not be removed. It remains protected by the QEL workspace access controls.';
const TRY_AGAIN = 'Restart QEL to retry cleanup or contact support.';

export const SNAPSHOT_CLEANUP_WARNING = `${SNAPSHOT_REMAINS} ${TRY_AGAIN}`;

/** What the cleanup codes of a change that never touched the database mean for the user. */
export function describeSnapshotPhaseCleanupWarning(cleanupError: string): string {
  // The codes are compared whole and untrimmed, so a space after a comma would keep a code from
  // being recognised.
  const codes = cleanupError.split(',');
  // With 'snapshot_delete_failed,remembered_unlock_delete_failed' both sentences are told in this
  // order, followed by the advice to restart.
  const told = [
    codes.includes('snapshot_delete_failed') && SNAPSHOT_REMAINS,
    codes.includes('remembered_unlock_delete_failed') &&
      'The saved database unlock on this device could not be removed.',
  ].filter((sentence) => sentence !== false);
  // Reached only if no code is known. An unknown code beside a known one is passed over silently.
  if (!told.length) told.push('An interrupted database encryption change could not be cleaned up.');
  return [...told, TRY_AGAIN].join(' ');
}

export function getCaseDbEncryptionStatus(dataDir: string): CaseDbEncryptionStatus {
  const config = readCaseDbSecurityConfig(dataDir);
  const runtimeKeyLoaded = getRuntimeCaseDbPassphrase() !== null;
  const intent = readCaseDbSecurityIntent(dataDir);
  // A journal that exists but yields no intent still counts as pending; otherwise an interrupted
  // change would look like none at all.
  const recoveryUnreadable = !intent && hasCaseDbSecurityIntent(dataDir);
  // The settings are spread first, so a field of the same name below takes precedence over them.
  return {
    ...config,
    isDatabaseMissing: isCaseDatabaseMissing({ dataDir, dbPath: join(dataDir, CASE_DB) }),
    unlocked: !config.enabled || runtimeKeyLoaded,
    runtimeKeyLoaded,
    driver: driverName,
    supportsEncryption,
    deviceRemember: getCaseDbDeviceUnlockStatus(),
    recoveryPending: intent !== null || recoveryUnreadable,
    recoveryUnreadable,
    recoveryOperation: intent?.operation ?? null,
    recoveryPhase: intent?.phase ?? null,
    snapshotCleanupPending: isSnapshotCleanupPending(intent),
    snapshotContainsPlaintext: intent?.snapshot?.containsPlaintext ?? false,
    recoveryWarning: recoveryUnreadable
      ? UNREADABLE_ENCRYPTION_RECOVERY_WARNING
      : intent && describeRecovery(intent),
  };
}

/**
 * In the 'snapshot' phase a leftover snapshot shows only in the cleanup codes, whereas
 * 'cleanup-pending' is enough by itself.
 */
const isSnapshotCleanupPending = (intent: CaseDbSecurityIntent | null): boolean =>
  intent?.phase === 'cleanup-pending' ||
  (intent?.phase === 'snapshot' &&
    Boolean(intent.cleanupError?.split(',').includes('snapshot_delete_failed')));

function describeRecovery({ operation, phase, cleanupError }: CaseDbSecurityIntent): string | null {
  // Without a cleanup error this phase gives no warning.
  if (phase === 'snapshot') return cleanupError && describeSnapshotPhaseCleanupWarning(cleanupError);
  if (phase === 'cleanup-pending') return SNAPSHOT_CLEANUP_WARNING;
  // Every other phase ends here, and the advice differs by direction: after an interrupted setup
  // the new passphrase is asked for, after a decryption the previous one.
  return operation === 'enable'
    ? 'Database encryption setup was interrupted. Enter the database passphrase to validate the encrypted workspace. The verified safety snapshot will remain protected until validation succeeds.'
    : 'Database decryption was interrupted. Enter the previous database passphrase to validate the workspace. If the correct passphrase is rejected, stop and contact support; do not reset the database.';
}
