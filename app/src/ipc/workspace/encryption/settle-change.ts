import { messageOf } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { singleFlight } from '../../../utils/flow.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import {
  type CaseDbSecurityIntent,
  readCaseDbSecurityIntent,
  removeCaseDbSecurityIntent,
  writeCaseDbSecurityIntent,
} from './change-journal.ts';
import { clearRememberedCaseDbUnlock } from './device-unlock.ts';
import { describeSnapshotPhaseCleanupWarning, SNAPSHOT_CLEANUP_WARNING } from './encryption-status.ts';
import { runSnapshotJob } from './safety-snapshot-jobs.ts';
import { readCaseDbSecurityConfig } from './security-config.ts';

const log = logFor('ipc');

export interface SettledChange {
  /** What could not be cleaned up, in words for the user. The next start tries again. */
  readonly warning: string | null;
}

/** Ends a change whose database stands, in its new form or its old one: only the safety snapshot is left to delete. */
export const completeCaseDbSecurityRecovery = singleFlight(
  async (dataDir: string): Promise<SettledChange> => {
    const intent = readCaseDbSecurityIntent(dataDir);
    if (!intent) return { warning: null };
    if (intent.phase === 'snapshot') return abandonCaseDbSecuritySnapshotIntent(dataDir);
    // While the journal lasts: a crash after it would leave a saved passphrase that opens nothing.
    if (!readCaseDbSecurityConfig(dataDir).enabled) {
      const cleared = clearRememberedCaseDbUnlock(dataDir);
      if (!cleared.ok) log.warn('The saved unlock of a decrypted database could not be removed.', cleared);
    }
    if (await tryRemoveSnapshot(dataDir, intent)) {
      removeCaseDbSecurityIntent(dataDir);
      return { warning: null };
    }
    writeCaseDbSecurityIntent(dataDir, {
      phase: 'cleanup-pending',
      cleanupError: 'delete_failed',
      cleanupAttemptedAt: isoNow(),
    });
    return { warning: SNAPSHOT_CLEANUP_WARNING };
  },
);

/** Ends a change that never touched the database. Does nothing for any other. */
export async function abandonCaseDbSecuritySnapshotIntent(dataDir: string): Promise<SettledChange> {
  const intent = readCaseDbSecurityIntent(dataDir);
  if (intent?.phase !== 'snapshot') return { warning: null };
  const codes: string[] = [];
  if (!(await tryRemoveSnapshot(dataDir, intent))) codes.push('snapshot_delete_failed');
  const hasSavedUnlock = intent.operation === 'enable' && intent.rememberedUnlockAttempted;
  if (hasSavedUnlock && !clearRememberedCaseDbUnlock(dataDir).ok)
    codes.push('remembered_unlock_delete_failed');
  if (!codes.length) {
    try {
      removeCaseDbSecurityIntent(dataDir);
      return { warning: null };
    } catch (error) {
      log.warn('The journal of an abandoned encryption change could not be deleted.', error);
      codes.push('intent_delete_failed');
    }
  }
  const cleanupError = codes.join(',');
  try {
    writeCaseDbSecurityIntent(dataDir, { cleanupError, cleanupAttemptedAt: isoNow() });
  } catch (error) {
    log.warn('The failed cleanup of an encryption change could not be noted in its journal.', error);
  }
  return { warning: describeSnapshotPhaseCleanupWarning(cleanupError) };
}

/** Returns whether the snapshot is gone. */
async function tryRemoveSnapshot(dataDir: string, { snapshot }: CaseDbSecurityIntent): Promise<boolean> {
  if (!snapshot?.safetyDir) return true;
  try {
    const failures = await runSnapshotJob('remove', { dataDir, safetyDir: snapshot.safetyDir });
    if (failures.length)
      log.warn('Files of a database safety snapshot were deleted without being overwritten.', { failures });
    return true;
  } catch (error) {
    log.warn('A database safety snapshot could not be removed.', { error: messageOf(error) });
    return false;
  }
}
