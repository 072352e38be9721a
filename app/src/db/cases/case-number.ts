import { type CaseNumberForm, caseNumberForm } from '../../shared/cases/case-number.ts';
import type { CaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import { GIVEN_CASE_NUMBERS } from '../given-numbers.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CaseNumbers {
  /**
   * One above the highest sequence ever given, or the administrator's next number if that is higher. A yearly restart
   * discards that number.
   */
  nextCaseSequence(numbering: CaseNumberingSettings): number;
  /**
   * The number that the next case would get; nothing is reserved. `minSeq` skips past a number that turned out to be
   * taken.
   */
  generateCaseNumber(numbering: CaseNumberingSettings, options?: { readonly minSeq?: number }): string;
}

export function createCaseNumbers({ db }: CaseUnit): CaseNumbers {
  // Wildcards in the pattern may match other numbers, so each match is parsed.
  const numbersLike = db
    .prepare<[pattern: string], string>(`SELECT case_no FROM ${GIVEN_CASE_NUMBERS} WHERE case_no LIKE ?`)
    .pluck();
  const highestLike = db.prepare<
    [{ readonly pattern: string; readonly lead: number }],
    { readonly caseNo: string | null; readonly sequence: number | null }
  >(`
    SELECT case_no AS caseNo, max(CAST(substr(case_no, :lead + 1) AS INTEGER)) AS sequence
    FROM ${GIVEN_CASE_NUMBERS} WHERE case_no LIKE :pattern`);

  function highestSequence({ start, sequenceOf, write }: CaseNumberForm): number {
    const pattern = `${start}%`;
    // SQLite finds the highest number much faster than a scan, but may accept one like "0100A".
    const { caseNo, sequence } = highestLike.get({ pattern, lead: write(0).length - 1 }) ?? {};
    if (caseNo && sequenceOf(caseNo) === sequence) return sequence;
    return numbersLike.all(pattern).reduce((highest, number) => Math.max(highest, sequenceOf(number)), 0);
  }

  function nextCaseSequence(numbering: CaseNumberingSettings): number {
    const year = new Date().getFullYear();
    const restarts = numbering.resetOnYear && numbering.yearFormat !== 'none';
    const chosen = restarts && numbering.nextSeqYear !== year ? 1 : numbering.nextSeq;
    // Unpadded: every read of the settings comes through here, and `digits` has no upper bound.
    return Math.max(chosen, highestSequence(caseNumberForm({ ...numbering, digits: 1 }, year)) + 1);
  }

  return {
    nextCaseSequence,
    generateCaseNumber(numbering, { minSeq = 1 } = {}) {
      const sequence = Math.max(nextCaseSequence(numbering), minSeq);
      return caseNumberForm(numbering, new Date().getFullYear()).write(sequence);
    },
  };
}
