import type { CaseNumberingSettings } from '../settings/case-numbering.ts';

/** What all case numbers of a numbering have in common: `CASE-2026-0001`. */
export interface CaseNumberForm {
  /** Every number whose sequence counts begins with it, in upper or lower case. */
  readonly start: string;
  /** The trailing sequence digits of a case number; 0 for a number of another form. */
  sequenceOf(caseNo: string): number;
  write(sequence: number): string;
}

const YEAR_DIGITS = { YYYY: 4, YY: 2, none: 0 } as const;

export function caseNumberForm(
  { prefix, yearFormat, digits, separator, resetOnYear }: Omit<CaseNumberingSettings, 'nextSeq'>,
  year: number,
): CaseNumberForm {
  const yearText = String(year).slice(4 - YEAR_DIGITS[yearFormat]);
  const join = (...parts: string[]) => parts.filter(Boolean).join(separator);
  // In a sequence that goes on over the years, the numbers of every year count.
  const start = resetOnYear ? join(prefix, yearText) : prefix;
  const anyYear = resetOnYear || !yearText ? '' : `${escapePattern(separator)}\\d{${yearText.length}}`;
  const pattern = new RegExp(`^${escapePattern(start)}${anyYear}${escapePattern(separator)}(\\d+)$`, 'i');
  return {
    start,
    sequenceOf(caseNo) {
      const sequence = Number(pattern.exec(caseNo)?.[1] ?? 0);
      return Number.isSafeInteger(sequence + 1) ? sequence : 0; // Ignore a sequence too large to increment.
    },
    write: (sequence) => join(prefix, yearText, String(sequence).padStart(digits, '0')),
  };
}

const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
