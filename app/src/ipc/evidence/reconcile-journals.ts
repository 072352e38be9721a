import type { QelDb } from '../../db/qel-db.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { reconcileEvidenceRemovalJournals } from './evidence-removal.ts';
import { reconcileImportJournals } from './intake/import-record.ts';
import { reconcileEvidenceRenameJournals } from './rename-journal.ts';

const log = logFor('evidence');

/**
 * Finishes or undoes the removals and renames that a crash interrupted, and says which imports it has cut off. Throws if
 * a journal folder is unreadable.
 */
export function reconcileEvidenceJournals(db: QelDb, dataDir: string): void {
  const removals = reconcileEvidenceRemovalJournals(db, dataDir);
  if (removals.recovered || removals.canceled || removals.active || removals.unresolved.length) {
    log.info('Evidence removal journal reconciliation completed.', removals);
  }
  const renames = reconcileEvidenceRenameJournals(db, dataDir);
  if (renames.recovered || renames.unresolved.length) {
    log.info('Evidence rename journal reconciliation completed.', renames);
  }
  reconcileImportJournals(db, dataDir);
}
