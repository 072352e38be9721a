import { safeName } from '../safe-name.ts';
import { readId, readRecord, readText } from '../values/read.ts';
import { firstCharacterOf, wholeNumberOf } from './setting-values.ts';

/** How the number of a new case is made. */
export interface CaseNumberingSettings {
  readonly prefix: string;
  readonly yearFormat: 'YYYY' | 'YY' | 'none';
  readonly digits: number;
  readonly separator: string;
  readonly resetOnYear: boolean;
  readonly nextSeq: number;
  /** The year in which an administrator chose `nextSeq`: it counts in no other. */
  readonly nextSeqYear: number | null;
}

export const DEFAULT_CASE_NUMBERING_SETTINGS: CaseNumberingSettings = {
  prefix: 'CASE',
  yearFormat: 'YYYY',
  digits: 4,
  separator: '-',
  resetOnYear: true,
  nextSeq: 1,
  nextSeqYear: null,
};

export function normalizeCaseNumberingSettings(stored: unknown): CaseNumberingSettings {
  const { prefix, yearFormat, digits, separator, resetOnYear, nextSeq, nextSeqYear } = readRecord(stored);
  const defaults = DEFAULT_CASE_NUMBERING_SETTINGS;
  const safePrefix = readText(prefix)
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .slice(0, 10);
  return {
    prefix: safePrefix || defaults.prefix,
    yearFormat: yearFormatOf(readText(yearFormat)),
    digits: wholeNumberOf(digits, defaults.digits),
    separator: separatorOf(firstCharacterOf(separator ?? defaults.separator)),
    resetOnYear: resetOnYear !== false,
    nextSeq: wholeNumberOf(nextSeq, defaults.nextSeq),
    nextSeqYear: readId(nextSeqYear) || null,
  };
}

/** A case number names the case's folder, so its separator must be valid inside a folder name. */
const separatorOf = (character: string): string =>
  safeName(`A${character}1`) === `A${character}1` ? character : DEFAULT_CASE_NUMBERING_SETTINGS.separator;

function yearFormatOf(text: string): CaseNumberingSettings['yearFormat'] {
  if (text === 'YY') return 'YY';
  return text.toLowerCase() === 'none' ? 'none' : 'YYYY';
}
