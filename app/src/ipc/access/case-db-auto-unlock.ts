/*
 * Opens the encrypted case database with the passphrase saved on the device, and reports the
 * outcome as a result object rather than an exception. The sign-in entry gives way to a pending
 * recovery of a corrupt database, then hands over to a chain of early returns. Their order
 * matters: the saved secret is loaded only once encryption is on, no passphrase is held at runtime
 * and the device has a usable saved unlock.
 */
import { join } from 'node:path';
import type { DbAutoUnlockResult } from '../../shared/channels/access.ts';
import { messageOf } from '../../shared/errors.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  getCaseDbDeviceUnlockStatus,
  getCaseDbEncryptionStatus,
  getRuntimeCaseDbPassphrase,
  loadRememberedCaseDbPassphrase,
  unlockCaseDatabase,
} from '../workspace/encryption/case-db-security.ts';
import { CASE_DB } from '../workspace/workspace-folders.ts';

const log = logFor('auth');

export interface AutoUnlockNeeds {
  readonly dataDir: string;
  readonly isCorruptDbRecoveryPending: () => boolean;
}

const NO_SECRET_STORE =
  'OS-protected secret storage is unavailable on this device, so QEL cannot use the saved database unlock automatically.';

/** Unlocks the case database at a sign-in, which it never fails. */
export async function tryAutoUnlockCaseDbAfterAuth({
  dataDir,
  isCorruptDbRecoveryPending,
}: AutoUnlockNeeds): Promise<DbAutoUnlockResult> {
  try {
    if (isCorruptDbRecoveryPending()) {
      return { attempted: false, ok: false, skipped: true, reason: 'corrupt_database_recovery_pending' };
    }
    // The await is needed: a bare returned promise would reject outside this try, for example when
    // the status read in autoUnlockCaseDb throws.
    return await autoUnlockCaseDb(dataDir);
  } catch (error) {
    return tellUnexpected(error);
  }
}

/**
 * Opens an encrypted case database with the passphrase that this device remembers. The passphrase never leaves the
 * host.
 */
export async function autoUnlockCaseDb(
  dataDir: string,
  unlock: typeof unlockCaseDatabase = unlockCaseDatabase,
): Promise<DbAutoUnlockResult> {
  // A failed attempt becomes a result before the status is added, so callers get both. The status
  // is read after the attempt, so that a successful unlock can show in it.
  const result = await tryRememberedPassphrase(dataDir, unlock).catch(tellUnexpected);
  return { ...result, status: getCaseDbEncryptionStatus(dataDir) };
}

function tellUnexpected(error: unknown): DbAutoUnlockResult {
  log.warn('Case DB auto-unlock after auth failed unexpectedly.', error);
  return failed('saved_unlock_error', messageOf(error));
}

async function tryRememberedPassphrase(
  dataDir: string,
  unlock: typeof unlockCaseDatabase,
): Promise<DbAutoUnlockResult> {
  // A database without encryption needs no unlock, so this counts as ok although nothing was
  // attempted.
  if (!getCaseDbEncryptionStatus(dataDir).enabled) {
    return { attempted: false, ok: true, skipped: true, reason: 'not_enabled' };
  }
  // autoUnlocked is false here to tell an earlier unlock from one made by this call.
  if (getRuntimeCaseDbPassphrase() !== null) {
    return { attempted: true, ok: true, autoUnlocked: false, reason: 'already_unlocked' };
  }
  const device = getCaseDbDeviceUnlockStatus();
  // Having saved nothing is an ordinary state and carries no error text. A saved unlock that can't
  // be used goes through failed() instead, which reports attempted as true.
  if (!device.configured) return { attempted: false, ok: false, reason: 'not_configured' };
  if (!device.available) return failed('saved_unlock_unavailable', NO_SECRET_STORE);

  const remembered = await loadRememberedCaseDbPassphrase();
  log.info('Case DB auto-unlock after auth: loaded saved device secret.', {
    ok: remembered.ok,
    source: remembered.ok ? remembered.source : undefined,
    backend: device.backend,
  });
  if (!remembered.ok) return failed('saved_unlock_unavailable', remembered.error);

  const { passphrase } = remembered;
  const unlocked = await unlock({ dataDir, dbPath: join(dataDir, CASE_DB), passphrase });
  if (!unlocked.ok) {
    log.warn('Case DB auto-unlock after auth failed during verification.', { error: unlocked.error });
    // An empty error text also gets the fallback sentence, which ?? would not give it.
    return failed('saved_unlock_invalid', unlocked.error || 'Saved database unlock is no longer valid.');
  }
  log.info('Case DB auto-unlock after auth succeeded.');
  return { attempted: true, ok: true, autoUnlocked: true };
}

const failed = (reason: NonNullable<DbAutoUnlockResult['reason']>, error: string): DbAutoUnlockResult => ({
  attempted: true,
  ok: false,
  reason,
  error,
});
