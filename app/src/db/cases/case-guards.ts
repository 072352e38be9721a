import { caseNotFound } from '../../shared/errors.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { statusKey } from './case-rules.ts';
import type { CaseLifecycleRow } from './case-statements.ts';

export interface CaseGuards {
  /** Returns null when there is no such case. */
  getCaseNo(caseId: number): string | null;
  /** Refuses a missing or archived case before long work begins; `message` is the sentence for an archived one. */
  assertCaseWritable(caseId: number, message?: string): CaseLifecycleRow;
}

export function createCaseGuards({ db, statements }: CaseUnit): CaseGuards {
  const caseNo = db.prepare<[id: number], string>('SELECT case_no FROM cases WHERE id = ?').pluck();
  return Object.freeze({
    getCaseNo: (caseId) => caseNo.get(caseId) ?? null,
    assertCaseWritable(
      caseId,
      message = 'Archived cases are read-only. Restore the case before making changes.',
    ) {
      const row = statements.stmtGetCaseLifecycle.get(caseId);
      if (!row) throw caseNotFound();
      if (row.archived === 1 || statusKey(row.status) === 'archived') throw new Error(message);
      return row;
    },
  } satisfies CaseGuards);
}
