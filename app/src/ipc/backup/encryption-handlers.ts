/*
 * Answers the channels for the encryption status, for unlocking, locking and remembering, and for
 * switching the encryption on or off. Typed, remembered and automatic unlocks all pass through one
 * inner function, which picks how the passphrase is tried and drops it again if the session has
 * ended meanwhile. Switching is left to the two functions of `encryption-change.ts`, which bring
 * their own maintenance lock and rollback.
 */
import { backupChannels } from '../../shared/channels/backup.ts';
import { sentText } from '../../shared/values/read.ts';
import type { Call } from '../access/call.ts';
import { autoUnlockCaseDb } from '../access/case-db-auto-unlock.ts';
import { refused } from '../access/refusal.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import {
  clearRememberedCaseDbUnlock,
  getCaseDbEncryptionStatus,
  getRuntimeCaseDbPassphrase,
  isCaseDatabaseMissing,
  lockCaseDatabaseSession,
  prepareRecoveredCaseDatabasePassphrase,
  saveRememberedCaseDbUnlock,
  unlockCaseDatabase,
} from '../workspace/encryption/case-db-security.ts';
import { closeAndLockCaseDb } from '../workspace/live-case-db.ts';
import { getWorkspaceMaintenanceStatus } from '../workspace/workspace-maintenance-coordinator.ts';
import { type ChangeNeeds, disableCaseDbEncryption, enableCaseDbEncryption } from './encryption-change.ts';

type Needs = ChangeNeeds & Pick<IpcHandlerContext, 'attach' | 'damagedWorkspace' | 'retentionSweep'>;

/** The encryption of the case database, its unlock on this device, and who uses the workspace. */
export function registerEncryptionHandlers(context: Needs): void {
  const { attach, dataDir, caseDb, damagedWorkspace, retentionSweep } = context;
  const { dbPath } = caseDb;
  const getStatus = () => getCaseDbEncryptionStatus(dataDir);
  // Whatever is not text becomes an empty passphrase, so the checks further on refuse it like one
  // that was left out.
  const readPassphrase = (sent: unknown): string => sentText(sent) ?? '';

  /** Keeps the passphrase for this run, or for the database that will take a damaged or missing one's place. */
  async function unlock(call: Call, passphrase: string, { isNew = false } = {}) {
    // Only an administrator can restore a backup, and would find the workspace closed without a database. What they type
    // by habit, or what the device remembers, begins no new one: the missing one may only have been moved.
    const mayReplace = isNew && call.session?.role === 'admin' && isCaseDatabaseMissing({ dataDir, dbPath });
    // Verifying needs a database that can be read. If it is damaged, or missing and may be
    // replaced, the passphrase is only prepared for the one to come.
    const tryPassphrase =
      damagedWorkspace.isPending() || mayReplace
        ? prepareRecoveredCaseDatabasePassphrase
        : unlockCaseDatabase;
    const unlocked = await tryPassphrase({ dataDir, dbPath, passphrase });
    try {
      // Asked after the wait, since checking a passphrase takes time in which the session can end.
      // A refused passphrase needs no such check.
      if (unlocked.ok) call.assertCurrent();
    } catch (error) {
      lockCaseDatabaseSession(); // The user has signed out meanwhile; the next one must not inherit the passphrase.
      throw error;
    }
    return unlocked;
  }

  attach(backupChannels, {
    'db:getEncryptionStatus': getStatus,

    'db:getMaintenanceStatus': () => ({
      ...getWorkspaceMaintenanceStatus(dataDir),
      packageVersionIntegrity: caseDb.getDbRef()?.getPackageVersionIntegrityStatus() ?? null,
      lastBackupAt: caseDb.getDbRef()?.getLastBackupTime() ?? null,
      retention: retentionSweep.getStatus(),
    }),

    'db:unlockEncryption': async ({ passphrase, isNew }, call) => {
      // Only a real `true` counts, so a text or a number in the payload can't begin a new
      // database.
      const unlocked = await unlock(call, readPassphrase(passphrase), { isNew: isNew === true });
      if (!unlocked.ok) return unlocked;
      const isPrepared = 'recoveryPrepared' in unlocked && unlocked.recoveryPrepared === true;
      return { ok: true, status: getStatus(), ...(isPrepared && { recoveryPrepared: true }) };
    },

    'db:autoUnlockEncryption': async (_payload, call) => {
      // Calls `unlock` without `isNew`, so a missing database is reported and not replaced.
      const { attempted, ...result } = await autoUnlockCaseDb(dataDir, ({ passphrase }) =>
        unlock(call, passphrase),
      );
      // Success without an unlock means that there was nothing to do: `autoUnlocked: false` with
      // the reason `already_unlocked` gains `skipped: true`. Failures and real unlocks pass
      // unchanged.
      return result.ok && !result.autoUnlocked ? { ...result, skipped: true } : result;
    },

    'db:rememberUnlock': async ({ passphrase: sent }, call) => {
      if (!getStatus().enabled) return refused('Case database encryption is not enabled.');
      const typed = readPassphrase(sent);
      // Trimming only decides whether something was typed; the text itself is used with its
      // blanks. Otherwise the passphrase of the running session is taken.
      const passphrase = typed.trim() ? typed : getRuntimeCaseDbPassphrase();
      if (!passphrase) return refused('Unlock the case database first, then try again.');
      // Tried even if it comes from the session, so that only a passphrase that was accepted, for
      // a user still signed in, is saved on the device.
      const unlocked = await unlock(call, passphrase);
      if (!unlocked.ok) return unlocked;
      await saveRememberedCaseDbUnlock({ dataDir, passphrase });
      return { ok: true, status: getStatus() };
    },

    'db:forgetRememberedUnlock': () => {
      const cleared = clearRememberedCaseDbUnlock(dataDir);
      // Read after the clearing, so that the answer shows the state it left.
      const status = getStatus();
      return cleared.ok ? { ok: true, status } : { ok: false, error: cleared.error, status };
    },

    'db:lockEncryptionSession': () => {
      // Closes the database and drops the passphrase of this run. One saved on the device stays
      // and can unlock again.
      closeAndLockCaseDb(caseDb.closeLiveCaseDb, 'locking the encryption session');
      return { ok: true, status: getStatus() };
    },

    'db:enableEncryption': ({ passphrase, rememberOnDevice }, { actor }) =>
      enableCaseDbEncryption(context, {
        requestedBy: actor,
        passphrase: readPassphrase(passphrase),
        rememberOnDevice: rememberOnDevice === true,
      }),

    'db:disableEncryption': ({ passphrase }, { actor }) =>
      disableCaseDbEncryption(context, { requestedBy: actor, passphrase: readPassphrase(passphrase) }),
  });
}
