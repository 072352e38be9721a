import { getFileJobAuthority } from '../../utils/files/index.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';
import { closeAndLockCaseDb } from '../workspace/live-case-db.ts';

/**
 * Call this at the end of a rollback that has unlocked the database again: if its user has signed out meanwhile, the
 * next one must not inherit the passphrase.
 */
export function lockIfSignedOut({ closeLiveCaseDb }: Pick<CaseDatabase, 'closeLiveCaseDb'>): void {
  try {
    getFileJobAuthority()?.assertCurrent();
  } catch {
    closeAndLockCaseDb(closeLiveCaseDb, 'the next sign-in');
  }
}
