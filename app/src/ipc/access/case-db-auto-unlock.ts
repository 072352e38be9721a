import { join } from 'node:path';
import type { CaseDbDeviceUnlockStatus, CaseDbEncryptionStatus } from '../../shared/backup/encryption.ts';
import type { DbAutoUnlockResult } from '../../shared/channels/access.ts';
import type { Refusal } from '../../shared/channels/outcome.ts';
import { messageOf } from '../../shared/errors.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('auth');

type Awaitable<Value> = Value | Promise<Value>;

/** What a sign-in needs of the case database's encryption. The passphrase never leaves the host. */
export interface CaseDbUnlock {
  getCaseDbEncryptionStatus(dataDir: string): Omit<CaseDbEncryptionStatus, 'deviceRemember'>;
  getCaseDbDeviceUnlockStatus(dataDir: string): Awaitable<CaseDbDeviceUnlockStatus>;
  getRuntimeCaseDbPassphrase(): string | null;
  loadRememberedCaseDbPassphrase(
    dataDir: string,
  ): Awaitable<{ readonly ok: true; readonly passphrase: string; readonly source: string } | Refusal>;
  unlockCaseDatabase(options: {
    readonly dataDir: string;
    readonly dbPath: string;
    readonly passphrase: string;
  }): Awaitable<{ readonly ok: true } | Refusal>;
}

export interface AutoUnlockNeeds {
  readonly dataDir: string;
  readonly isCorruptDbRecoveryPending: () => boolean;
  readonly caseDbUnlock: CaseDbUnlock;
}

const NO_SECRET_STORE =
  'OS-protected secret storage is unavailable on this device, so QEL cannot use the saved database unlock automatically.';

/** Opens an encrypted case database with the passphrase that this device remembers. Never fails the sign-in. */
export async function tryAutoUnlockCaseDbAfterAuth(needs: AutoUnlockNeeds): Promise<DbAutoUnlockResult> {
  try {
    if (needs.isCorruptDbRecoveryPending()) {
      return { attempted: false, ok: false, skipped: true, reason: 'corrupt_database_recovery_pending' };
    }
    const result = await unlock(needs).catch(tellUnexpected);
    return { ...result, status: await readStatus(needs) };
  } catch (error) {
    return tellUnexpected(error);
  }
}

function tellUnexpected(error: unknown): DbAutoUnlockResult {
  log.warn('Case DB auto-unlock after auth failed unexpectedly.', error);
  return failed('saved_unlock_error', messageOf(error));
}

async function unlock({ dataDir, caseDbUnlock }: AutoUnlockNeeds): Promise<DbAutoUnlockResult> {
  if (!caseDbUnlock.getCaseDbEncryptionStatus(dataDir).enabled) {
    return { attempted: false, ok: true, skipped: true, reason: 'not_enabled' };
  }
  if (caseDbUnlock.getRuntimeCaseDbPassphrase() !== null) {
    return { attempted: true, ok: true, autoUnlocked: false, reason: 'already_unlocked' };
  }
  const device = await caseDbUnlock.getCaseDbDeviceUnlockStatus(dataDir);
  if (!device.configured) return { attempted: false, ok: false, reason: 'not_configured' };
  if (!device.available) return failed('saved_unlock_unavailable', NO_SECRET_STORE);

  const remembered = await caseDbUnlock.loadRememberedCaseDbPassphrase(dataDir);
  log.info('Case DB auto-unlock after auth: loaded saved device secret.', {
    ok: remembered.ok,
    source: remembered.ok ? remembered.source : undefined,
  });
  if (!remembered.ok) {
    return failed('saved_unlock_unavailable', remembered.error || 'Saved database unlock could not be read.');
  }
  const dbPath = join(dataDir, 'qel.sqlite');
  const { passphrase } = remembered;
  const unlocked = await caseDbUnlock.unlockCaseDatabase({ dataDir, dbPath, passphrase });
  if (!unlocked.ok) {
    log.warn('Case DB auto-unlock after auth failed during verification.', { error: unlocked.error });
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

const readStatus = async ({ dataDir, caseDbUnlock }: AutoUnlockNeeds) => ({
  ...caseDbUnlock.getCaseDbEncryptionStatus(dataDir),
  deviceRemember: await caseDbUnlock.getCaseDbDeviceUnlockStatus(dataDir),
});
