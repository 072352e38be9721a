import type { CorruptDbRecoveryState, RecoveryAcknowledgement } from '../../../shared/channels/workspace.ts';
import { singleFlight } from '../../../utils/flow.ts';
import type { CaseDatabase } from '../case-database.ts';
import { getCaseDbEncryptionStatus, isFirstPageDamaged } from '../encryption/case-db-security.ts';
import { withWorkspaceMaintenance } from '../workspace-maintenance-coordinator.ts';
import { quarantineCorruptLocalDatabase } from './corrupt-db-quarantine.ts';
import type { CorruptDbRecovery, Provenance, RecordRecoveryAudit } from './corrupt-db-recovery.ts';

/** Runs the recovery of a damaged case database under the maintenance lock. */
export interface DamagedWorkspace {
  /** Whether a recovery keeps the workspace closed. */
  isPending(): boolean;
  /** Resumes an interrupted recovery. Returns the state that still keeps the workspace closed, or null. */
  resumePendingCorruptDbRecovery(by: Provenance): Promise<CorruptDbRecoveryState | null>;
  /** Moves the damaged files aside. */
  setAside(damage: unknown, by: Provenance): Promise<CorruptDbRecoveryState>;
  /** Lets a new, empty database take the place of the damaged one. */
  acknowledge(markerId: string, by: Provenance): Promise<RecoveryAcknowledgement>;
  /** Call it once a restored database is open, or the next user would read that the cases have not been restored. */
  endAfterRestore(): void;
}

interface Needs {
  readonly dataDir: string;
  readonly caseDb: Pick<CaseDatabase, 'dbPath' | 'ensureDb' | 'closeAndResetDbRef'>;
  readonly recovery: CorruptDbRecovery;
}

export function createDamagedWorkspace({ dataDir, caseDb, recovery }: Needs): DamagedWorkspace {
  function quarantine(state: CorruptDbRecoveryState, reason: unknown): CorruptDbRecoveryState {
    caseDb.closeAndResetDbRef({ strict: true });
    const moved = quarantineCorruptLocalDatabase(dataDir, state, reason);
    return recovery.complete(state.markerId, moved);
  }

  /**
   * Built only from the stored records, so that a repeated call finds the same row. It also creates the new database.
   */
  const recordRecoveryAudit: RecordRecoveryAudit = (record, receipt) => {
    const { markerId, acknowledgedAt, acknowledgedBy, acknowledgedRole, quarantineDir } = receipt;
    // Once acknowledged, the new database has been there: its users may have entered cases.
    const replacesDamaged = record.status !== 'acknowledged';
    caseDb.ensureDb({ allowPendingRecovery: true, replacesDamaged }).addLogOnce({
      timestamp: acknowledgedAt,
      level: 'Audit',
      category: 'System',
      actor: acknowledgedBy,
      message: 'Corrupt database recovery acknowledged',
      meta: {
        auditEventId: `corrupt-db-recovery:${markerId}:acknowledged`,
        markerId,
        detectedAt: record.createdAt,
        detectedBy: record.detectedBy,
        detectedRole: record.detectedRole,
        acknowledgedAt,
        acknowledgedBy,
        acknowledgedRole,
        quarantineDir,
        retainedDatabaseFiles: record.moved,
      },
    });
  };

  /** Whether a passphrase could open the new database. None can if that is missing, or its start is lost, too. */
  function isWaitingForPassphrase(): boolean {
    const { unlocked, isDatabaseMissing } = getCaseDbEncryptionStatus(dataDir);
    return (
      !unlocked && !isDatabaseMissing && !isFirstPageDamaged({ dataDir, dbPath: caseDb.dbPath, key: null })
    );
  }

  return Object.freeze({
    isPending: () => recovery.getPendingState() !== null,

    // Concurrent requests share one run, since the second would be refused the lock.
    resumePendingCorruptDbRecovery: singleFlight(async ({ role }) => {
      const state = recovery.getPendingState();
      if (state?.status === 'quarantine_pending') {
        return withWorkspaceMaintenance(dataDir, 'corrupt-database-recovery', () => {
          const now = recovery.getPendingState();
          if (now?.status !== 'quarantine_pending') return now;
          return quarantine(now, 'Resuming interrupted corrupt database quarantine.');
        });
      }
      if (state?.status !== 'acknowledged' || role !== 'admin' || isWaitingForPassphrase()) return state;
      return withWorkspaceMaintenance(dataDir, 'verify-corrupt-database-recovery', () => {
        recovery.finalizeAcknowledged(state.markerId, recordRecoveryAudit);
        return recovery.getPendingState();
      });
    }),

    setAside: singleFlight((damage, by) =>
      withWorkspaceMaintenance(dataDir, 'corrupt-database-recovery', () =>
        quarantine(recovery.begin(damage, by), damage),
      ),
    ),

    acknowledge: (markerId, by) =>
      withWorkspaceMaintenance(dataDir, 'acknowledge-corrupt-database-recovery', () =>
        recovery.acknowledge(markerId, by, recordRecoveryAudit),
      ),

    endAfterRestore: () => recovery.finalizeRestored(recordRecoveryAudit),
  } satisfies DamagedWorkspace);
}
