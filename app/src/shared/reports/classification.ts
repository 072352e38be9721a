import { readList, readRecord, readText } from '../values/read.ts';

export interface ClassificationDisplay {
  readonly code: string;
  /** In upper case, never empty. */
  readonly label: string;
}

export const DEFAULT_CLASSIFICATION = 'INTERNAL';

export const CLASSIFICATION_LABELS: Readonly<Record<string, string>> = Object.freeze({
  PUB: 'PUBLIC',
  PUBLIC: 'PUBLIC',
  INT: 'INTERNAL',
  INTERNAL: 'INTERNAL',
  CONF: 'CONFIDENTIAL',
  CONFIDENTIAL: 'CONFIDENTIAL',
  CLASS: 'CLASSIFIED',
  CLASSIFIED: 'CLASSIFIED',
  LEGAL_REVIEW: 'LEGAL REVIEW',
  LEGALREVIEW: 'LEGAL REVIEW',
  'LEGAL REVIEW': 'LEGAL REVIEW',
});

const upperCase = (value: unknown): string => readText(value).toUpperCase();

/** Pass `db.getSettings()`, so that the label is the one the workspace has given the code. */
export function getClassificationDisplay(
  givenCode: unknown,
  { settings }: { readonly settings?: { readonly classifications?: unknown } } = {},
): ClassificationDisplay {
  const code = upperCase(givenCode);
  const entry = readList(settings?.classifications)
    .map(readRecord)
    .find((one) => upperCase(one.code) === code);
  return {
    code,
    label: upperCase(entry?.label) || CLASSIFICATION_LABELS[code] || code || DEFAULT_CLASSIFICATION,
  };
}
