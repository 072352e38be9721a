/** The originals that a complete backup has to hold. Readiness reports on them, a backup copies them. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { QelError } from '../../../shared/errors.ts';
import { listEntityPhotos } from './entity-photos.ts';
import { readEvidenceOriginals } from './evidence-originals.ts';
import {
  type BackupEvidenceInventory,
  type BackupEvidenceItem,
  type OnlyEntity,
  type OnlyEvidence,
  PHASE,
} from './inventory-types.ts';
import { block } from './original-state.ts';
import { applyProvenance, createManagedCheck } from './provenance.ts';

export { type BackupEvidenceInventory, type BackupEvidenceItem, PHASE } from './inventory-types.ts';

export interface InventoryRequest {
  /** May be open read-only. */
  readonly db: Database;
  readonly evidenceRoot: string;
  /** The shared data folder. */
  readonly dataRoot: string;
  readonly only?: OnlyEvidence | OnlyEntity;
}

/**
 * Lists every original with its recorded baseline, the state of its file, and what stops a backup. Reads rows and file
 * metadata, never a file's content.
 */
export function collectBackupEvidenceInventory(request: InventoryRequest): BackupEvidenceInventory {
  const items = collectOriginals(request, () => true);
  return { items, blockers: items.filter(({ blocker }) => blocker) };
}

/** The same, but leaves out the evidence rows' files that `isNeeded` refuses; a large workspace has very many. */
export function collectOriginals(
  { db, evidenceRoot, dataRoot, only }: InventoryRequest,
  isNeeded: (item: BackupEvidenceItem) => boolean,
): BackupEvidenceItem[] {
  const isManaged = createManagedCheck(dataRoot);
  /** The database is shared: a row could name any file that this user alone may read. */
  const refuseUnmanaged = (item: BackupEvidenceItem): BackupEvidenceItem => {
    if (item.blocker || isManaged(item)) return item;
    const message = `Backup cannot continue because ${item.jobLabel} is not in managed evidence storage. Review its recorded location.`;
    return { ...item, blocker: block('unmanaged_identity', PHASE.evidence, message) };
  };
  const evidence: BackupEvidenceItem[] = [];
  let count = 0;
  if (!only || 'evidenceId' in only) {
    for (const original of readEvidenceOriginals(db, evidenceRoot, only)) {
      const item = refuseUnmanaged(original);
      count++;
      if (isNeeded(item)) evidence.push(item);
    }
  }
  const photos = !only || 'entityType' in only ? listEntityPhotos(db, count, only).map(refuseUnmanaged) : [];
  return applyProvenance(db, dataRoot, [...evidence, ...photos]);
}

/** The item to report first: of the lowest phase, and the earliest of several. */
export function firstBackupBlocker(
  items: readonly BackupEvidenceItem[],
  maxPhase = Number.POSITIVE_INFINITY,
): BackupEvidenceItem | null {
  let first: BackupEvidenceItem | null = null;
  for (const item of items) {
    const phase = item.blocker?.phase ?? Number.POSITIVE_INFINITY;
    if (phase <= maxPhase && phase < (first?.blocker?.phase ?? Number.POSITIVE_INFINITY)) first = item;
  }
  return first;
}

/** What a backup throws for a blocked item. */
export function backupBlockerError({ blocker }: BackupEvidenceItem): Error {
  const { code, message } = blocker ?? {};
  return code ? new QelError(code, message ?? '') : new Error(message);
}

/** How many of the ready originals are vouched for only since an administrator's observation. */
export const backupQualifications = (items: readonly BackupEvidenceItem[]) => ({
  firstObservedBaselines: items.filter(
    ({ blocker, baseline }) => !blocker && baseline.origin === 'first_observed',
  ).length,
});
