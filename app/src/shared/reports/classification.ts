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

/**
 * The marking that a file bears beside a case's, or '' where both have the same. The case's own marking stays in header
 * and footer: markings have no order, and a public photo must not take "CONFIDENTIAL" off a paper.
 */
export function ownMarkingOf(
  fileCode: unknown,
  caseCode: unknown,
  display: (code: unknown) => ClassificationDisplay,
): string {
  if (!readText(fileCode)) return '';
  const { label } = display(fileCode);
  return label === display(caseCode).label ? '' : label;
}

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
