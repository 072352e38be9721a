/*
 * Decides whether a retention sweep may run now, and runs it as a maintenance job under the
 * workspace lock. A run passes a row of checks, from a pending recovery and a missing database to
 * busy file jobs, proves the packages of the cases due for purge, and hands those proofs to the
 * job. What stands in the way is kept as a deferral in one status object, which a later run
 * clears. Contention with other users is also written to the case log, once when it begins and
 * once when a sweep gets through.
 */
import type { QelDb } from '../../db/qel-db.ts';
import type { CasePackage } from '../../shared/cases/case-bundle.ts';
import type { RetentionSweepCounts } from '../../shared/cases/retention-sweep.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { hasActiveFileJobs, type ProvenPackages } from '../../utils/files/index.ts';
import { runMaintenanceJobImmediately } from '../../utils/maintenance-jobs.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { CaseDatabase } from './case-database.ts';
import { getCaseDbEncryptionStatus, getRuntimeCaseDbPassphrase } from './encryption/case-db-security.ts';
import type { CorruptDbRecoveryHold } from './recovery/corrupt-db-recovery-hold.ts';
import { isBackupRunning } from './running-backup.ts';
import { assertAloneInWorkspace, withWorkspaceMaintenance } from './workspace-maintenance-coordinator.ts';

const log = logFor('maintenance');

type DeferralReason =
  | 'corrupt_database_recovery_pending'
  | 'db_locked'
  | 'database_unavailable'
  | 'workspace_in_use'
  | 'file_job_running';

/**
 * The counts are partial because a deferred, disabled or idle run returns only the two zeros of
 * NOTHING_DONE.
 */
export type RetentionSweepResult = Partial<RetentionSweepCounts> & {
  readonly archived: number;
  readonly purged: number;
  /** The sweep was put off, for this reason. */
  readonly deferred?: true;
  readonly reason?: DeferralReason;
  /** Nobody has set a retention period. */
  readonly disabled?: true;
};

export interface RetentionSweepStatus {
  /** Whether a deferred sweep is still due. */
  readonly pending: boolean;
  readonly reason: DeferralReason | null;
  readonly lastAttemptAt: string | null;
  readonly lastSuccessAt: string | null;
}

export interface RetentionSweepService {
  /** An automatic sweep is deferred when the workspace is busy; a manual one fails with the reason. */
  run(options?: { readonly automatic?: boolean; readonly startup?: boolean }): Promise<RetentionSweepResult>;
  getStatus(): RetentionSweepStatus;
}

/** Belongs to the packages, an area above this one. */
export type ProvePackages = (
  dataDir: string,
  packages: readonly CasePackage[],
  options?: { readonly operationId?: string },
) => Promise<ProvenPackages>;

interface Needs {
  readonly dataDir: string;
  readonly caseDb: Pick<CaseDatabase, 'dbPath' | 'getDbRef' | 'lookForInterruptedPurges'>;
  readonly recoveryHold: Pick<CorruptDbRecoveryHold, 'isPending'>;
  readonly provePackages: ProvePackages;
  /** The names under which the administrators sign in. */
  readonly listAdministrators: () => readonly string[];
}

const NOTHING_DONE = { archived: 0, purged: 0 };
/**
 * Error codes that mean someone else has the workspace. Only these turn a failed automatic run
 * into a deferral.
 */
const WORKSPACE_TAKEN = new Set(['QEL_WORKSPACE_IN_USE', 'QEL_WORKSPACE_MAINTENANCE_ACTIVE']);

export function createRetentionSweepService({
  dataDir,
  caseDb,
  recoveryHold,
  provePackages,
  listAdministrators,
}: Needs): RetentionSweepService {
  let status: RetentionSweepStatus = {
    pending: false,
    reason: null,
    lastAttemptAt: null,
    lastSuccessAt: null,
  };
  /** One audit row per period of contention, not one for every retry. */
  let wasContentionRecorded = false;

  // Keeps the times of the last attempt and success, so the status still shows them while a sweep
  // is due.
  function defer(reason: DeferralReason): RetentionSweepResult {
    status = { ...status, pending: true, reason };
    return { ...NOTHING_DONE, deferred: true, reason };
  }

  // Without an argument the last success stays as it was: a run that finds no retention period set
  // is settled, but isn't a success.
  function settle(lastSuccessAt = status.lastSuccessAt): void {
    status = { ...status, pending: false, reason: null, lastSuccessAt };
    wasContentionRecorded = false;
  }

  // A row that can't be written must not change the outcome of the sweep, so the error goes to the
  // rolling log.
  function record(db: QelDb, level: 'Audit' | 'Warning', message: string): void {
    const { lastAttemptAt } = status;
    try {
      db.addLog({ level, category: 'System', message, meta: { lastAttemptAt } });
    } catch (error) {
      log.warn('[retention] Could not record retention status.', { error: messageOf(error) });
    }
  }

  async function proveDuePackages(db: QelDb): Promise<Map<number, ProvenPackages>> {
    // Reads the packages of all due cases before the first wait, so the database isn't needed
    // while the files are being proved.
    const recorded = db.listCasesDueForPurge().map((caseId) => [caseId, db.listPackages(caseId)] as const);
    const proven = new Map<number, ProvenPackages>();
    for (const [caseId, packages] of recorded) proven.set(caseId, await provePackages(dataDir, packages));
    return proven;
  }

  async function sweep(
    db: QelDb,
    packages: ReadonlyMap<number, ProvenPackages>,
  ): Promise<RetentionSweepResult> {
    // The passphrase and the administrators are read when the job starts, not when the service is
    // made. The search for interrupted purges also follows a failed job, which may have stopped
    // halfway.
    const result = await withWorkspaceMaintenance(dataDir, 'retention-sweep', () =>
      runMaintenanceJobImmediately('retentionSweep', {
        dbPath: caseDb.dbPath,
        passphrase: getRuntimeCaseDbPassphrase(),
        packages,
        administrators: listAdministrators(),
      }),
    ).finally(caseDb.lookForInterruptedPurges);
    // Has to come before settle, which clears both the reason and the flag tested here.
    if (status.reason === 'workspace_in_use' && wasContentionRecorded) {
      record(db, 'Audit', 'Automatic retention sweep resumed after workspace contention.');
    }
    settle(isoNow());
    return result;
  }

  return {
    getStatus() {
      // Only the answer is changed, not the stored status. After a deferral for db_locked, an open
      // database makes it report nothing pending, while workspace_in_use stays pending until a run
      // settles it.
      const hasWaited = status.reason === 'db_locked' || status.reason === 'database_unavailable';
      // The next sweep comes by itself, and nothing is in its way any more.
      return hasWaited && caseDb.getDbRef() ? { ...status, pending: false, reason: null } : status;
    },

    async run({ automatic = false, startup = false } = {}) {
      status = { ...status, lastAttemptAt: isoNow() };
      if (recoveryHold.isPending()) return defer('corrupt_database_recovery_pending');
      const db = caseDb.getDbRef();
      if (!db) {
        // Only at startup is a closed database reported as locked. Later the same state counts as
        // unavailable.
        const isLocked = startup && !getCaseDbEncryptionStatus(dataDir).unlocked;
        return defer(isLocked ? 'db_locked' : 'database_unavailable');
      }
      db.recordRetentionSweepTime();
      const periods = readRecord(db.getSetting('retention'));
      // One period is enough. With the first unset and the second 0, the result is 0, which counts
      // as set.
      if ((periods.closed_to_archive_days ?? periods.archived_to_purge_days ?? null) === null) {
        settle();
        return { ...NOTHING_DONE, disabled: true };
      }
      // A sweep locks users out of the workspace, so none starts unless something is due.
      if (automatic && !db.isRetentionSweepDue()) {
        settle(isoNow());
        return NOTHING_DONE;
      }
      // For a manual run this is false without asking, so such a run is not deferred for file jobs
      // or a backup.
      const isBusy = async () => automatic && (hasActiveFileJobs() || (await isBackupRunning(dataDir)));
      if (await isBusy()) return defer('file_job_running');
      try {
        assertAloneInWorkspace(dataDir); // Or large packages would be read in vain.
        const packages = await proveDuePackages(db);
        // Proving can take long, and a file job or backup may have begun meanwhile.
        if (await isBusy()) return defer('file_job_running');
        // The proofs belong to the database they were read from, so one that was closed or
        // replaced during the wait ends the run. The await keeps a rejected sweep inside this try;
        // without it, contention would bypass the catch.
        return caseDb.getDbRef() === db ? await sweep(db, packages) : defer('database_unavailable');
      } catch (error) {
        if (!automatic || !WORKSPACE_TAKEN.has(codeOf(error))) throw error;
        const deferral = defer('workspace_in_use');
        if (!wasContentionRecorded) {
          record(
            db,
            'Warning',
            'Automatic retention sweep deferred because workspace maintenance is active.',
          );
          // Stays set through further retries until settle, so five blocked runs in a row add one
          // warning.
          wasContentionRecorded = true;
        }
        return deferral;
      }
    },
  };
}
