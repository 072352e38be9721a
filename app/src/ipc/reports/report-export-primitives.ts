import { parseLocalDateValue } from '../../shared/values/local-date.ts';
import { readText } from '../../shared/values/read.ts';

export { isImageEvidenceLike } from '../../shared/evidence/image-evidence.ts';
export * from '../../shared/reports/classification.ts';

/** Background, text and border. */
const TAG_TONE = ['#dbeafe', '#1d4ed8', '#bfdbfe'];
const PILL_TONES = new Map([
  ['amber', ['#fef3c7', '#d97706', '#fcd34d']],
  ['asset', ['#d1fae5', '#065f46', '#6ee7b7']],
  ['person', ['#ede9fe', '#5b21b6', '#c4b5fd']],
]);

const FLAG_COLOURS = new Map([
  ['Confidential', '#dc2626'],
  ['Legal Hold', '#2563eb'],
  ['Privileged', '#7c3aed'],
  ['Sensitive', '#d97706'],
  ['Do Not Distribute', '#f43f5e'],
  ['Restricted', '#0891b2'],
]);

export function getExportPillStyle(tone?: string): string {
  const [background, text, border] = PILL_TONES.get(tone ?? '') ?? TAG_TONE;
  return `background:${background};color:${text};border:1px solid ${border};`;
}

/** The style of a chip in one colour, on a light tint of it. */
export const getTintedChipStyle = (colour: string): string =>
  `background:${colour}22;color:${colour};border:1px solid ${colour}44;`;

export const getEvidenceFlagExportStyle = (flag: unknown): string =>
  getTintedChipStyle(FLAG_COLOURS.get(readText(flag)) ?? '#64748b');

/** A sorted copy, in the order of intake. Entries without an id come last. */
export function sortByEvidenceId<Entry extends { readonly evidenceId?: unknown; readonly id?: unknown }>(
  entries: readonly Entry[] | null | undefined,
): Entry[] {
  const keyOf = ({ evidenceId, id }: Entry) => Number(evidenceId ?? id) || Number.MAX_SAFE_INTEGER;
  return Array.isArray(entries) ? [...entries].sort((one, other) => keyOf(one) - keyOf(other)) : [];
}

/** A task that is due today is not overdue. */
export function isDateOnlyOverdue(value: string | null | undefined, now = new Date()): boolean {
  const due = parseLocalDateValue(value);
  return due !== null && due < new Date(now.getFullYear(), now.getMonth(), now.getDate());
}
