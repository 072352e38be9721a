/**
 * Switches the encryption of the case database on or off, under the maintenance lock.
 *
 * 1. A safety snapshot is taken, and on request the passphrase saved on this device. The database isn't touched: a
 *    failure deletes both again.
 * 2. The database is closed and rewritten. From here on a failure puts the snapshot back, as the System, because the
 *    administrator's session may be what has ended.
 * 3. The database is opened in its new form, which proves it. Only cleaning up is left, and nothing undoes the change.
 *
 * A crash at any point is settled by the next start or unlock; see `encryption/change-journal.ts`.
 */
import type {
  CaseDbEncryptionStatus,
  EncryptionChange,
  EncryptionOperation,
} from '../../shared/backup/encryption.ts';
import type { Refusal } from '../../shared/channels/outcome.ts';
import { messageOf } from '../../shared/errors.ts';
import { isDiskFull, workspaceDiskFull } from '../../utils/disk-full.ts';
import {
  assertFileJobAuthority,
  runWithFileJobMaintenanceRecovery,
  toSafeFailure,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { refused } from '../access/refusal.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import {
  abandonCaseDbSecuritySnapshotIntent,
  type CaseDbSecuritySnapshotRef,
  clearRememberedCaseDbUnlock,
  completeCaseDbSecurityRecovery,
  createSafetySnapshot,
  decryptCaseDatabase,
  describeReadableCopies,
  describeSnapshotPhaseCleanupWarning,
  encryptCaseDatabase,
  getCaseDbEncryptionStatus,
  markCaseDbSecurityRememberedUnlockAttempt,
  restoreSafetySnapshot,
  saveRememberedCaseDbUnlock,
  setRuntimeCaseDbPassphrase,
  UNFINISHED_ENCRYPTION_CHANGE_ERROR,
  UNREADABLE_ENCRYPTION_RECOVERY_WARNING,
  validateNewCaseDbPassphrase,
  verifyCaseDbPassphrase,
} from '../workspace/encryption/case-db-security.ts';
import { closeAndLockCaseDb } from '../workspace/live-case-db.ts';
import { refuseDuringBackup } from '../workspace/running-backup.ts';
import { withWorkspaceMaintenance } from '../workspace/workspace-maintenance-coordinator.ts';
import { lockIfSignedOut } from './lock-if-signed-out.ts';
import { writeMaintenanceAudit } from './maintenance-audit.ts';

const log = logFor('ipc');

export type ChangeNeeds = Pick<IpcHandlerContext, 'dataDir' | 'caseDb' | 'runBootstrapOnce'>;

/**
 * One requested change, as all the steps share it. `requestedBy` names the actor in the audit if
 * the file job's authority gives none.
 */
interface Change {
  readonly operation: EncryptionOperation;
  readonly requestedBy: string;
  readonly passphrase: string;
  readonly rememberOnDevice: boolean;
}

const UNLOCK_REMAINS = 'The saved database unlock on this device could not be removed. Contact support.';

/**
 * Looks at the status inside the maintenance lock, so that it still holds when the change begins.
 * Requests that can't be met are answered with a refusal and not thrown.
 */
export const enableCaseDbEncryption = (
  context: ChangeNeeds,
  request: Omit<Change, 'operation'>,
): Promise<EncryptionChange> =>
  withWorkspaceMaintenance(context.dataDir, 'enable database encryption', async () => {
    const status = getCaseDbEncryptionStatus(context.dataDir);
    if (status.enabled) return refused('Database encryption is already enabled.');
    const refusal = refuseUnfinished(status);
    if (refusal) return refusal;
    const { passphrase } = request;
    // Two separate rules: eight blanks are long enough but fail the `trim`, and `7 chars` has a
    // character too few. The length is that of the untrimmed text, so blanks at the ends count.
    if (!passphrase.trim() || passphrase.length < 8) {
      log.warn('Case DB encryption rejected because the passphrase did not meet policy.');
      return refused('Enter a database passphrase with at least 8 characters.');
    }
    // Catches what the length can't, such as a tab within the text.
    const validated = validateNewCaseDbPassphrase(passphrase);
    if (!validated.ok) return validated;
    return changeEncryption(context, { ...request, operation: 'enable' });
  });

export const disableCaseDbEncryption = (
  context: ChangeNeeds,
  request: Omit<Change, 'operation' | 'rememberOnDevice'>,
): Promise<EncryptionChange> =>
  withWorkspaceMaintenance(context.dataDir, 'disable database encryption', async () => {
    const { dataDir, caseDb } = context;
    const status = getCaseDbEncryptionStatus(dataDir);
    if (!status.enabled) return refused('Database encryption is already disabled.');
    const refusal = refuseUnfinished(status);
    if (refusal) return refusal;
    // Proven before anything is prepared, because the passphrase is used twice: to decrypt, and to
    // open the database again after a rollback.
    const verified = await verifyCaseDbPassphrase({
      dataDir,
      dbPath: caseDb.dbPath,
      passphrase: request.passphrase,
    });
    if (!verified.ok) return verified;
    // With `false`, a rollback leaves an unlock saved earlier alone. The database is then
    // encrypted as before, and that unlock still fits it.
    return changeEncryption(context, { ...request, operation: 'disable', rememberOnDevice: false });
  });

/**
 * Blocks a new change while an earlier one is unsettled. A record that can't be read is reported
 * ahead of one that is merely pending.
 */
function refuseUnfinished(status: CaseDbEncryptionStatus): Refusal | null {
  if (status.recoveryUnreadable) return refused(UNREADABLE_ENCRYPTION_RECOVERY_WARNING);
  return status.recoveryPending ? refused(UNFINISHED_ENCRYPTION_CHANGE_ERROR) : null;
}

/**
 * Goes through three phases that differ in how a failure is answered: `abandon` while the file is
 * untouched, `rollBack` once the rewrite may have begun, and mere warnings after that. A running
 * backup is refused before the first phase and rejects the call.
 */
async function changeEncryption(context: ChangeNeeds, change: Change): Promise<EncryptionChange> {
  const { dataDir, caseDb, runBootstrapOnce } = context;
  const { operation, passphrase } = change;
  await refuseDuringBackup(dataDir, 'Change the encryption');
  const file = { dataDir, dbPath: caseDb.dbPath };

  let snapshot: CaseDbSecuritySnapshotRef;
  try {
    caseDb.ensureDb();
    snapshot = await createSafetySnapshot({ ...file, operation });
    // The session may have ended during the snapshot, so this is asked again before the unlock
    // saved on the device is altered.
    assertFileJobAuthority();
    if (operation === 'enable') await prepareDeviceUnlock(dataDir, change);
    // Last step of the phase: if closing fails, the file has not been rewritten yet and `abandon`
    // is enough.
    caseDb.closeLiveCaseDb({ strict: true, resourceReplacement: true });
  } catch (error) {
    return abandon(dataDir, error);
  }

  let actor: string;
  try {
    const rewrite = operation === 'enable' ? encryptCaseDatabase : decryptCaseDatabase;
    await rewrite({ ...file, passphrase, snapshot });
    await runBootstrapOnce();
    caseDb.ensureDb();
    // The last check that can still undo the change. A session that ended during the rewrite
    // throws here and puts the snapshot back.
    actor = assertFileJobAuthority()?.actor || change.requestedBy;
  } catch (error) {
    return rollBack(context, change, snapshot, error);
  }

  writeMaintenanceAudit(caseDb, {
    actor,
    message: `Case database encryption ${operation}d`,
    meta: { scope: 'case-db' },
  });
  const warnings = [await finish(dataDir)];
  // Encrypting the database doesn't touch readable copies elsewhere, so these are named in a
  // warning. After decrypting, the saved passphrase has no use left and is removed, which waits
  // until now because a rollback would have needed it kept.
  if (operation === 'enable') warnings.push(await findReadableCopies(dataDir));
  else if (!clearRememberedCaseDbUnlock(dataDir).ok) warnings.push(UNLOCK_REMAINS);
  return {
    ok: true,
    status: getCaseDbEncryptionStatus(dataDir),
    warning: joinWarnings(warnings),
    restartRecommended: false,
  };
}

/**
 * An unlock from earlier could hold another passphrase than the new one, so it is cleared if the
 * device is not to remember this one.
 */
async function prepareDeviceUnlock(dataDir: string, { passphrase, rememberOnDevice }: Change): Promise<void> {
  if (!rememberOnDevice) {
    clearRememberedCaseDbUnlock(dataDir);
    return;
  }
  // Noted before the secret is saved. `abandon` gets only the data folder, so it depends on such a
  // record to know that an unlock may have to be removed.
  markCaseDbSecurityRememberedUnlockAttempt(dataDir);
  await saveRememberedCaseDbUnlock({ dataDir, passphrase });
}

/** Answers a failure before the database was touched. */
async function abandon(dataDir: string, error: unknown): Promise<EncryptionChange> {
  log.warn('A change of the database encryption ended before it began.', error);
  // Also runs if the snapshot itself failed, so it can't be given a reference to one.
  const { warning } = await abandonCaseDbSecuritySnapshotIntent(dataDir);
  return { ok: false, error: sentenceFor(error), ...(warning !== null && { warning }) };
}

/** Puts the database back as it was before the change, and opens it. */
async function rollBack(
  { dataDir, caseDb, runBootstrapOnce }: ChangeNeeds,
  { operation, passphrase, rememberOnDevice }: Change,
  snapshot: CaseDbSecuritySnapshotRef,
  error: unknown,
): Promise<EncryptionChange> {
  log.error('A change of the database encryption failed and is rolled back.', error);
  // Fixed before the rollback starts, so the answer names the first error whatever happens next.
  const answer = { ok: false, error: sentenceFor(error) } as const;
  try {
    const warning = await runWithFileJobMaintenanceRecovery(async () => {
      // The bootstrap may already have opened the rewritten file, which has to be closed before
      // the snapshot replaces it.
      closeAndLockCaseDb(() => caseDb.closeLiveCaseDb({ resourceReplacement: true }), 'the rollback');
      try {
        const settled = await restoreSafetySnapshot({ dataDir, dbPath: caseDb.dbPath, snapshot });
        // Only a change that was asked to remember can have saved an unlock, so in other cases
        // there is nothing to clear.
        const isUnlockLeft = rememberOnDevice && !clearRememberedCaseDbUnlock(dataDir).ok;
        return joinWarnings([settled.warning, isUnlockLeft ? UNLOCK_REMAINS : null]);
      } finally {
        // After a failed decryption the restored database is encrypted again, and closing has
        // dropped the passphrase, so the bootstrap needs it back first. A failed encryption leads
        // back to a database without one.
        if (operation === 'disable') setRuntimeCaseDbPassphrase(passphrase);
        // Caught here because a throw inside `finally` would hide the outcome of the restore and
        // skip the check of the session.
        await runBootstrapOnce().catch((failure) =>
          log.warn('The workspace did not open after the rollback.', failure),
        );
        lockIfSignedOut(caseDb);
      }
    });
    return { ...answer, ...(warning !== null && { warning }) };
  } catch (failure) {
    log.error('The rollback of a change of the database encryption failed.', failure);
    // Both failures go into one sentence after the other, the cause of the change first.
    return { ...answer, error: `${answer.error} Rollback also failed: ${sentenceFor(failure)}` };
  }
}

/**
 * Leaves out the gaps: `[null, 'A.', 'B.']` gives `A. B.`, and a list of nothing but `null` gives
 * `null`.
 */
const joinWarnings = (warnings: readonly (string | null)[]): string | null =>
  warnings.filter((warning) => warning !== null).join(' ') || null;

/** The change is complete by now, so what can't be cleaned up is only a warning. */
async function finish(dataDir: string): Promise<string | null> {
  try {
    return (await completeCaseDbSecurityRecovery(dataDir)).warning;
  } catch (error) {
    log.warn('A change of the database encryption could not be closed.', error);
    return describeSnapshotPhaseCleanupWarning('intent_delete_failed');
  }
}

/**
 * Only informs: a search that fails is logged and adds no warning to a change that has already
 * succeeded.
 */
async function findReadableCopies(dataDir: string): Promise<string | null> {
  try {
    return await describeReadableCopies(dataDir);
  } catch (error) {
    log.warn('QEL could not look for readable copies of the encrypted database.', error);
    return null;
  }
}

/**
 * A full disk has a sentence of its own and is tested first. Only real `Error` objects pass
 * through `toSafeFailure`; any other thrown value goes straight to `messageOf`.
 */
function sentenceFor(error: unknown): string {
  if (isDiskFull(error)) return workspaceDiskFull(error).message;
  return messageOf(error instanceof Error ? toSafeFailure(error) : error);
}
