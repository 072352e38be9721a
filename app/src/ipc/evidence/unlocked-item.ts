import type { EvidenceAccessRow, EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { lockedBefore } from '../../shared/evidence/flags.ts';

type Action = 'renaming' | 'removing';

export function requireUnlockedItem(db: QelDb, key: EvidenceKey, action: Action): EvidenceAccessRow {
  const row = db.requireEvidence(key);
  if (row.locked_at) throw new Error(lockedBefore(action));
  return row;
}

/**
 * Commits a change after which a name of the item's file is deleted. The commit is flushed first: a power cut must
 * not bring back a row whose file is gone. The row is checked again, since another user's process shares it.
 */
export function commitFileChange(
  db: QelDb,
  row: EvidenceAccessRow,
  action: Action,
  change: () => void,
): void {
  db.runDurableTransaction(() => {
    const current = requireUnlockedItem(db, { caseId: row.case_id, evidenceId: row.id }, action);
    if (current.path !== row.path) throw new Error('Another user has just renamed this file. Try again.');
    change();
  });
}
