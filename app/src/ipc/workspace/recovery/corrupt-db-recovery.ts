import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { CorruptDbRecoveryState, RecoveryAcknowledgement } from '../../../shared/channels/workspace.ts';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { type AcknowledgementReceipt, createCorruptDbRecords } from './corrupt-db-records.ts';

/** What is set aside, in this order. The new database would delete a rollback journal that stayed behind. */
export const RECOVERY_DATABASE_FILES = [
  'qel.sqlite',
  'qel.sqlite-wal',
  'qel.sqlite-shm',
  'qel.sqlite-journal',
] as const;

/** The acting user, as audit rows name them, and their role. */
export interface Provenance {
  readonly actor: string;
  readonly role: string;
}

/** Stores the audit row of an acknowledgement unless it is stored already, or throws. */
export type RecordRecoveryAudit = (record: CorruptDbRecoveryState, receipt: AcknowledgementReceipt) => void;

/**
 * Takes a damaged case database from detection, through quarantine, to an administrator's acknowledgement. Callers
 * that advance the state hold the maintenance lock.
 */
export interface CorruptDbRecovery {
  /** Also null once this process has verified that the acknowledgement is in the audit log. */
  getPendingState(): CorruptDbRecoveryState | null;
  /** Call before the first file is moved. An interrupted recovery continues into the same folder. */
  begin(reason: unknown, by: Provenance): CorruptDbRecoveryState;
  /** Call after the files have been moved; `moved` names those of this attempt. */
  complete(markerId: string, moved: readonly string[]): CorruptDbRecoveryState;
  acknowledge(markerId: string, by: Provenance, recordAudit: RecordRecoveryAudit): RecoveryAcknowledgement;
  /** Ends a recovery that another process, or this one before its restart, has acknowledged. */
  finalizeAcknowledged(markerId: string, recordAudit: RecordRecoveryAudit): RecoveryAcknowledgement;
  /** The same after a restore, which has replaced the damaged database. */
  finalizeRestored(recordAudit: RecordRecoveryAudit): void;
}

const log = logFor('ipc');

export function createCorruptDbRecovery(dataDir: string): CorruptDbRecovery {
  const records = createCorruptDbRecords(dataDir);
  const verifiedAcknowledgements = new Set<string>();

  function finalizeAcknowledged(markerId: string, recordAudit: RecordRecoveryAudit): RecoveryAcknowledgement {
    const state = records.readMarker();
    if (state?.status !== 'acknowledged') {
      throw notReady('No acknowledged corrupt database recovery is awaiting closure verification.');
    }
    if (state.markerId !== markerId) {
      throw stateChanged('The corrupt database recovery state changed before closure verification.');
    }
    // An administrator may have deleted the damaged files since, and the receipt with them. The marker says the same.
    const receipt = records.readReceipt(state) ?? state;
    if (!receipt.acknowledgedAt) {
      throw new QelError(
        'QEL_DB_RECOVERY_RECEIPT_INVALID',
        'The acknowledged corrupt database recovery receipt is missing.',
      );
    }
    recordAudit(state, receipt);
    verifiedAcknowledgements.add(markerId);
    let markerCleanupPending = false;
    try {
      records.removeMarker();
    } catch (error) {
      markerCleanupPending = true;
      const detail = { markerId, error: messageOf(error) };
      log.warn('Corrupt database recovery marker cleanup will retry after restart.', detail);
    }
    return { ok: true, markerId, alreadyAcknowledged: true, markerCleanupPending };
  }

  return Object.freeze({
    getPendingState() {
      const state = records.readMarker();
      const isOver = state?.status === 'acknowledged' && verifiedAcknowledgements.has(state.markerId);
      return isOver ? null : state;
    },

    begin(reason, { actor, role }) {
      const state = records.readMarker();
      if (state?.status === 'quarantine_pending') return state;
      if (state?.status === 'acknowledgement_required') {
        throw new QelError(
          'QEL_DB_RECOVERY_ACKNOWLEDGEMENT_REQUIRED',
          'The previous corrupt database recovery must be acknowledged before another recovery can begin.',
        );
      }
      const createdAt = isoNow();
      return records.writeMarker({
        recoveredFromCorruptDb: true,
        markerId: `recovery-${Date.now()}-${process.pid}`,
        status: 'quarantine_pending',
        createdAt,
        completedAt: '',
        acknowledgedAt: '',
        acknowledgedBy: '',
        acknowledgedRole: '',
        detectedBy: actor || 'System',
        detectedRole: role,
        message:
          'QEL detected database corruption and is preserving the affected SQLite files before creating a new empty workspace.',
        quarantineDir: records.newQuarantineDir(createdAt),
        moved: [],
        reason: messageOf(reason) || 'SQLite corruption',
      });
    },

    complete(markerId, moved) {
      const state = records.readMarker();
      if (state?.markerId !== markerId) {
        throw stateChanged('The corrupt database recovery state changed before quarantine completed.');
      }
      if (state.status !== 'quarantine_pending') {
        throw stateChanged('The corrupt database quarantine is not pending completion.');
      }
      // An attempt that was interrupted may have moved a part of them.
      const retained = RECOVERY_DATABASE_FILES.filter((name) =>
        lstatSync(join(state.quarantineDir, name), { throwIfNoEntry: false })?.isFile(),
      );
      const missing = moved.find((name) => !retained.some((one) => one === name));
      if (missing) {
        throw incomplete(`The corrupt database quarantine is missing the reported file ${missing}.`);
      }
      if (!retained.includes('qel.sqlite')) {
        throw incomplete(
          'The corrupt database quarantine is incomplete because qel.sqlite was not retained.',
        );
      }
      return records.writeMarker({
        ...state,
        status: 'acknowledgement_required',
        completedAt: isoNow(),
        message:
          'QEL moved a corrupt local database aside. An administrator must review the recovery location before QEL creates and opens a new empty workspace.',
        moved: retained,
      });
    },

    acknowledge(markerId, { actor, role }, recordAudit) {
      const state = records.readMarker();
      if (state?.status === 'acknowledged' && state.markerId === markerId) {
        if (verifiedAcknowledgements.has(markerId)) return { ok: true, markerId, alreadyAcknowledged: true };
        return finalizeAcknowledged(markerId, recordAudit);
      }
      if (state?.status !== 'acknowledgement_required') {
        throw notReady('No completed corrupt database recovery is awaiting acknowledgement.');
      }
      if (state.markerId !== markerId) {
        throw stateChanged(
          'The recovery state changed. Review the current recovery notice before continuing.',
        );
      }
      const { quarantineDir, moved } = state;
      const earlier = records.readReceipt(state);
      const receipt =
        earlier ??
        records.writeReceipt(state, {
          markerId,
          acknowledgedAt: isoNow(),
          acknowledgedBy: actor || 'Administrator',
          acknowledgedRole: role,
          quarantineDir,
          moved,
        });
      recordAudit(state, receipt);
      const { acknowledgedAt, acknowledgedBy, acknowledgedRole } = receipt;
      const acknowledgement = { acknowledgedAt, acknowledgedBy, acknowledgedRole };
      records.writeMarker({ ...state, status: 'acknowledged', ...acknowledgement });
      verifiedAcknowledgements.add(markerId);
      log.warn('Corrupt database recovery acknowledged.', { actor: acknowledgedBy, markerId, quarantineDir });
      return { ok: true, markerId, recoveredAcknowledgement: earlier !== null };
    },

    finalizeAcknowledged,

    finalizeRestored(recordAudit) {
      const state = records.readMarker();
      if (state?.status === 'acknowledged') finalizeAcknowledged(state.markerId, recordAudit);
    },
  } satisfies CorruptDbRecovery);
}

const stateChanged = (message: string) => new QelError('QEL_DB_RECOVERY_STATE_CHANGED', message);
const incomplete = (message: string) => new QelError('QEL_DB_RECOVERY_QUARANTINE_INCOMPLETE', message);
const notReady = (message: string) => new QelError('QEL_DB_RECOVERY_NOT_READY', message);
