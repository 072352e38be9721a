import {
  FIRST_OBSERVED_MESSAGES,
  type FirstObservation,
  type MediaRole,
} from '../../custody/baseline-records.ts';
import type { CaseUnit } from '../../unit-of-work.ts';
import { fitsAuditRow } from '../../workstream/audit-log.ts';

export interface CustodyObservation extends FirstObservation {
  readonly caseId: number;
  readonly evidenceId: number;
  /** False for an earlier medium, which the item's row no longer names. */
  readonly isCurrent: boolean;
  readonly mediaType: MediaRole;
}

export function createCustodyObservations({ db, addLog, runImmediateTransaction }: CaseUnit) {
  const findName = db
    .prepare<[evidenceId: number], string>(
      "SELECT coalesce(nullif(stored_name, ''), nullif(original_name, ''), 'Evidence #' || id) FROM evidence WHERE id = ?",
    )
    .pluck();
  const setAttachmentHash = db.prepare<[hash: string, evidenceId: number]>(
    'UPDATE evidence SET attachment_hash = ? WHERE id = ? AND attachment_hash IS NULL',
  );

  return {
    /**
     * Records the hash of a photo or an attachment that has none. Returns the id of the audit row, or null if the row
     * couldn't hold the record. Call it in the transaction that has found the original eligible.
     */
    recordCustodyFirstObservation: (observation: CustodyObservation): number | null =>
      runImmediateTransaction(() => {
        const { caseId, evidenceId, isCurrent, mediaType, actor } = observation;
        const { filePath, sha256, sizeBytes, observedAt, reason, userId } = observation;
        const baselineOrigin = 'first_observed';
        const observed = { filePath, sha256, sizeBytes, baselineOrigin, observedAt, reason, userId };
        const meta = { evidenceId, mediaType, ...observed };
        if (!fitsAuditRow(meta)) return null;
        if (isCurrent && mediaType === 'attachment') setAttachmentHash.run(sha256, evidenceId);
        const message = `${FIRST_OBSERVED_MESSAGES[mediaType]} ${findName.get(evidenceId)}`;
        return addLog({ level: 'Audit', category: 'Custody', caseId, actor, message, meta });
      }),
  };
}
