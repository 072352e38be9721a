/** What the page is told about the inventory: no hash and no internal field. */
import type { BackupReadinessItem, BackupReadinessSummary } from '../../../shared/backup/readiness.ts';
import { backupQualifications, collectOriginals, type InventoryRequest, placeOf } from './inventory.ts';
import type { BackupEvidenceItem } from './inventory-types.ts';

/**
 * Ready originals appear only as numbers in the summary; just the blocked ones are listed one by
 * one.
 */
export interface Readiness {
  readonly blockers: readonly BackupReadinessItem[];
  readonly summary: BackupReadinessSummary;
}

/** Reads all tables as of one moment, while others go on writing. */
export function checkReadiness(request: InventoryRequest): Readiness {
  // Ready files are counted as they pass the callback, because the sums below take them as absent
  // from the returned list. With 10 counted as ready, 3 items returned and 1 of those blocked, the
  // total is 13 and ready is 12.
  let [readyFiles, observedFiles] = [0, 0];
  function isBlocked({ blocker, baseline }: BackupEvidenceItem): boolean {
    if (blocker) return true;
    readyFiles++;
    if (baseline.origin === 'first_observed') observedFiles++;
    return false;
  }
  // The trailing call runs the transaction at once, so both counters are final when the summary is
  // built.
  const items = request.db.transaction(() =>
    collectOriginals({ ...request, provesSizes: true }, isBlocked),
  )();
  const blocked = items.filter(({ blocker }) => blocker);
  return {
    blockers: blocked.map(readinessView),
    summary: {
      total: readyFiles + items.length,
      ready: readyFiles + items.length - blocked.length,
      blocked: blocked.length,
      firstObservedEligible: blocked.filter(({ blocker }) => blocker?.firstObservedEligible).length,
      firstObservedBaselines: observedFiles + backupQualifications(items).firstObservedBaselines,
    },
  };
}

/**
 * Names the fields instead of spreading the item, so a field added to the item stays out until it
 * is listed here. The blocker's phase and code are left out this way.
 */
function readinessView(item: BackupEvidenceItem): BackupReadinessItem {
  const { itemId, kind, caseId, caseNo, evidenceId, entityType, entityKey, label, file } = item;
  const { baseline, blocker, mediaRole = null, retainedName = null } = item;
  return {
    itemId,
    kind,
    caseId,
    caseNo,
    evidenceId,
    entityType,
    entityKey,
    mediaRole,
    retainedName,
    label,
    place: placeOf(item),
    file,
    readiness: blocker ? 'blocked' : 'ready',
    baseline: { status: baseline.status, origin: baseline.origin },
    blocker: blocker && {
      reason: blocker.reason,
      firstObservedEligible: Boolean(blocker.firstObservedEligible),
      message: blocker.message,
    },
  };
}
