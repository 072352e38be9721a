/** The originals that a complete backup has to hold. Readiness reports on them, a backup copies them. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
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
  /** Hashes the files whose size has changed. Only for workers. */
  readonly provesSizes?: boolean;
}

/**
 * Lists every original with its recorded baseline, the state of its file, and what stops a backup. Reads rows and file
 * metadata, and a file's content only for `provesSizes`.
 */
export function collectBackupEvidenceInventory(request: InventoryRequest): BackupEvidenceInventory {
  const items = collectOriginals(request, () => true);
  return { items, blockers: items.filter(({ blocker }) => blocker) };
}

/** The same, but leaves out the evidence rows' files that `isNeeded` refuses; a large workspace has very many. */
export function collectOriginals(
  { db, evidenceRoot, dataRoot, only, provesSizes = false }: InventoryRequest,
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
    for (const original of readEvidenceOriginals(db, { evidenceRoot, only, provesSizes })) {
      const item = refuseUnmanaged(original);
      count++;
      if (isNeeded(item)) evidence.push(item);
    }
  }
  const photos = !only || 'entityType' in only ? listEntityPhotos(db, count, only).map(refuseUnmanaged) : [];
  return applyProvenance(db, dataRoot, [...evidence, ...photos]);
}

/** The blocked items, those of the lowest phase first. */
export const listBackupBlockers = (items: readonly BackupEvidenceItem[]): BackupEvidenceItem[] =>
  items
    .filter(({ blocker }) => blocker)
    .sort((one, other) => (one.blocker?.phase ?? 0) - (other.blocker?.phase ?? 0));

/** Where an administrator should put a lost or changed original back. */
export const placeOf = ({ blocker, filePath }: BackupEvidenceItem): string =>
  ['missing_file', 'unreadable_file', 'changed_file'].includes(blocker?.reason ?? '') ? filePath : '';

/** How many of the ready originals are vouched for only since an administrator's observation. */
export const backupQualifications = (items: readonly BackupEvidenceItem[]) => ({
  firstObservedBaselines: items.filter(
    ({ blocker, baseline }) => !blocker && baseline.origin === 'first_observed',
  ).length,
});
