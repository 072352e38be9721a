/**
 * Removes an item together with its managed files.
 *
 *   Phase                        After a crash here, the next open …
 *   1. write the journal         finds the row: deletes the journal once its writer is gone; the item stays
 *   2. delete the row, flushed   finds no row: deletes the files that the journal names
 *   3. delete the files          the same, for the files that are left
 *   4. delete the journal        has nothing to do
 *
 * All phases are synchronous, so no other request of this process runs between them.
 */
import { existsSync } from 'node:fs';
import { assertNoRemainingArtifactReference } from '../../db/cases/purge/artifact-references.ts';
import type { EvidenceAccessRow, EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { codeOf } from '../../shared/errors.ts';
import { countOf } from '../../shared/text.ts';
import { readId, readList, readRecord, readText } from '../../shared/values/read.ts';
import { mayHaveCommitted } from '../../utils/commit-failure.ts';
import { removeFileSync } from '../../utils/files/index.ts';
import { classifyManagedEvidencePath } from '../../utils/storage/managed-evidence-ownership.ts';
import { resolveEvidencePath, resolvePhysicalMediaPath } from '../../utils/storage/managed-storage.ts';
import {
  auditWarning,
  discardJournal,
  type FoundJournal,
  settleJournals,
  type UnresolvedJournal,
  writeJournal,
} from '../workspace/recovery/journal-files.ts';
import type { EvidenceRootInfo } from '../workspace/settings-resolver.ts';
import {
  buildEvidenceCleanupPlan,
  cleanupEvidenceArtifacts,
  type EvidenceCleanupPlan,
} from './cleanup-plan.ts';
import { commitFileChange, requireUnlockedItem } from './unlocked-item.ts';

export interface RemovalRequest extends EvidenceKey, Pick<EvidenceRootInfo, 'root' | 'defaultRoot'> {
  readonly db: QelDb;
  readonly dataDir: string;
  readonly actor: string;
  /** The item as the user saw it when they agreed. */
  readonly expected?: unknown;
}

export interface RemovalReconciliation {
  /** How many removals were finished, given up, and left alone because their process still runs. */
  readonly recovered: number;
  readonly canceled: number;
  readonly active: number;
  readonly unresolved: readonly UnresolvedJournal[];
}

/** Returns a warning for the user if the record is gone but one of its files or the journal is still there, else null. */
export function removeEvidence(request: RemovalRequest): string | null {
  const { db, dataDir, caseId, evidenceId, actor, expected } = request;
  const row = requireUnlockedItem(db, request, 'removing');
  db.assertNoCustodyHistory(evidenceId);

  const plan = planCleanup(row, request);
  const journalPath = beginEvidenceRemovalCleanup(dataDir, row.case_id, plan);
  try {
    commitFileChange(db, row, 'removing', () =>
      db.removeEvidenceWithAudit({ caseId, evidenceId }, actor, expected),
    );
  } catch (error) {
    // In doubt the journal stays: the next open sees whether the row is gone.
    if (!mayHaveCommitted(error)) discardJournal(journalPath);
    throw error;
  }

  const warnings: string[] = [];
  function warn(toUser: string, message: string, meta: object): void {
    warnings.push(toUser);
    auditWarning(db, { caseId, actor, message, meta: { evidenceId, ...meta } });
  }

  // Two rows can name one path: a file that was lost and then taken in again under the same name.
  const { retained } = cleanupEvidenceArtifacts(plan, dataDir, db.isEvidencePathRecorded);
  const kept = plan.skipped.filter((path) => existsSync(path) && !db.isEvidencePathRecorded(path));
  if (kept.length) {
    const filesKept = `Not deleted: ${countOf(kept.length, 'file')} outside the item's managed folders.`;
    warn(filesKept, `Evidence record removed. ${filesKept}`, { keptFiles: kept });
  }
  const left = { retainedArtifacts: retained, retainedJournal: true };
  if (retained.length) {
    const filesLeft = `${retained.length} managed artifact(s) could not be deleted.`;
    warn(filesLeft, `Evidence record removed but ${filesLeft}`, left);
  } else if (!discardJournal(journalPath)) {
    warn(
      'The evidence cleanup journal remains pending and will be retried at startup.',
      'Evidence record removed, but its cleanup journal remains pending.',
      left,
    );
  }
  return warnings.join(' ') || null;
}

function planCleanup(
  row: EvidenceAccessRow,
  { root, defaultRoot, dataDir }: RemovalRequest,
): EvidenceCleanupPlan {
  const files = {
    id: row.id,
    filePath: resolveEvidencePath(row),
    imagePath: resolvePhysicalMediaPath(root, row, 'image_path'),
    attachmentPath: resolvePhysicalMediaPath(root, row, 'attachment_path'),
  };
  const claim = { caseNo: row.case_no ?? '', evidenceId: row.id, managedStorageBase: dataDir };
  // The evidence root may have changed since the files came in.
  const earlierRoots = [
    classifyManagedEvidencePath({ ...claim, role: 'primary', filePath: files.filePath }),
    classifyManagedEvidencePath({ ...claim, role: 'custody', filePath: files.imagePath }),
    classifyManagedEvidencePath({ ...claim, role: 'custody', filePath: files.attachmentPath }),
  ].flatMap((ownership) => (ownership.ok ? [ownership.impliedRoot] : []));
  return buildEvidenceCleanupPlan(files, [root, defaultRoot, ...earlierRoots], dataDir);
}

const beginEvidenceRemovalCleanup = (dataDir: string, caseId: number, plan: EvidenceCleanupPlan): string =>
  writeJournal(dataDir, 'evidence-remove', {
    caseId,
    evidenceId: plan.id,
    managedRoots: plan.managedRoots,
    row: {
      id: plan.id,
      path: plan.filePath || null,
      resolvedEvidencePath: plan.filePath || null,
      image_path: plan.imagePath || null,
      attachment_path: plan.attachmentPath || null,
    },
  });

/** Finishes or gives up every removal that was interrupted. */
export function reconcileEvidenceRemovalJournals(db: QelDb, dataDir: string): RemovalReconciliation {
  const counts = { recovered: 0, canceled: 0, active: 0 };
  const review = 'Evidence removal cleanup requires administrator review.';
  const unresolved = settleJournals(db, dataDir, 'evidence-remove', review, (journal) => {
    counts[settleRemoval(db, dataDir, journal)]++;
  });
  return { ...counts, unresolved };
}

function settleRemoval(db: QelDb, dataDir: string, { journalPath, record, isWriterGone }: FoundJournal) {
  const key = { caseId: readId(record.caseId), evidenceId: readId(record.evidenceId) };
  const isKnown = record.version === 1 && record.kind === 'evidence-remove' && readText(record.operationId);
  if (!isKnown || !key.caseId || !key.evidenceId) {
    throw new Error('Evidence removal journal has an unsupported format.');
  }
  if (db.getCustodyEvidenceRow(key)) {
    if (!isWriterGone) return 'active';
    removeFileSync(journalPath);
    return 'canceled';
  }

  const row = readRecord(record.row);
  const files = {
    id: key.evidenceId,
    filePath: readText(row.path),
    imagePath: readText(row.image_path),
    attachmentPath: readText(row.attachment_path),
  };
  const plan = buildEvidenceCleanupPlan(files, readList(record.managedRoots).map(readText), dataDir);
  const { retained } = cleanupEvidenceArtifacts(plan, dataDir, (path) => isReferenced(db, path));
  if (retained.length)
    throw new Error(`${retained.length} managed artifact(s) remain locked or unavailable.`);
  removeFileSync(journalPath);
  return 'recovered';
}

/** A journal can outlive its files, and a freed name may belong to another record by now. */
function isReferenced({ db }: QelDb, path: string): boolean {
  try {
    assertNoRemainingArtifactReference(db, [path]);
    return false;
  } catch (error) {
    if (codeOf(error) === 'QEL_CASE_PURGE_SHARED_ARTIFACT') return true;
    throw error;
  }
}
