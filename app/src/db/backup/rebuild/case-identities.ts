import type { Database } from 'better-sqlite3-multiple-ciphers';
import { QelError } from '../../../shared/errors.ts';
import { managedCaseSegment, normalizeManagedCaseIdentity } from '../../../utils/storage/managed-names.ts';

/** Throws at the first case whose number can't name a folder on Windows, or would name another case's folder. */
export function validateManagedCaseIdentities(db: Database): void {
  // Numbers of the earliest versions may be stored as integers. A blob is no number at all.
  const numbers = db
    .prepare<[], string>(
      "SELECT iif(typeof(case_no) = 'blob', '', coalesce(CAST(case_no AS TEXT), '')) FROM cases NOT INDEXED",
    )
    .pluck()
    .all();
  const sameFolder = Map.groupBy(numbers, (caseNo) => managedCaseSegment(caseNo)?.toLowerCase());
  for (const caseNo of numbers) {
    const [, other] = sameFolder.get(normalizeManagedCaseIdentity(caseNo).key) ?? [];
    if (other === undefined) continue;
    throw new QelError(
      'QEL_CASE_STORAGE_IDENTITY_COLLISION',
      `Backup contains case numbers that share a Windows storage identity: ${caseNo} and ${other}.`,
    );
  }
}
