import { reconcileEvidenceJournals } from '../evidence/reconcile-journals.ts';
import { type CaseDatabaseNeeds, createCaseDatabase } from './case-database.ts';

/** For tests: the case database of a workspace on which no recovery is pending. */
export const openTestCaseDatabase = (dataDir: string, needs: Partial<CaseDatabaseNeeds> = {}) =>
  createCaseDatabase({
    dataDir,
    recoveryHold: { assertDatabaseAccess() {} },
    closeSystemLogDb() {},
    reconcileEvidenceJournals,
    ...needs,
  });
