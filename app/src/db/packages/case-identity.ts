import type { CaseUnit } from '../unit-of-work.ts';

export function createCaseIdentityReader({ db }: Pick<CaseUnit, 'db'>) {
  const identity = db
    .prepare<[caseId: number], string>(
      'SELECT json_array(id, case_no, classification_code) FROM cases WHERE id = ?',
    )
    .pluck();
  return {
    /** A text that changes with what marks every page of a package. Undefined if there is no such case. */
    readCaseIdentity: (caseId: number): string | undefined => identity.get(caseId),
  };
}
