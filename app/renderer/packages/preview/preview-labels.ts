import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import type { TypedEvidence } from '../../../src/shared/evidence/item-types.ts';
import { coveredBy } from '../../../src/shared/packages/covered-items.ts';

export const nameOf = (item: Pick<EvidenceItem, 'storedName' | 'originalName'>): string =>
  item.storedName || item.originalName;

export const isDigital = ({ itemType }: EvidenceItem): boolean => itemType !== 'physical';

/** The parts of a package, as its options name them, that can't be made while these items are damaged. */
export function partsStoppedBy(items: readonly TypedEvidence[]): string {
  const parts = { files: 'Files', evidenceCoc: 'Evidence + COC', report: 'Incident Report' };
  const stopped = Object.entries(parts).filter(([part]) => items.some(coveredBy({ [part]: true })));
  return new Intl.ListFormat('en-GB').format(stopped.map(([, name]) => name));
}

export function evTypeInfo(
  item: Pick<EvidenceItem, 'storedName' | 'originalName' | 'mimeType' | 'docType'>,
): { readonly label: string; readonly tone: string } {
  const matches = (mimeType: RegExp, name: RegExp) => mimeType.test(item.mimeType) || name.test(nameOf(item));
  if (matches(/^video/i, /\.(mp4|mov|avi|mkv|wmv)$/i)) return { label: 'Video', tone: 'tone-danger' };
  if (matches(/^image/i, /\.(jpe?g|png|gif|bmp|webp)$/i)) return { label: 'Image', tone: 'tone-success' };
  if (matches(/spreadsheet|csv/i, /\.(xlsx?|csv|ods)$/i)) {
    return { label: /\.csv$/i.test(nameOf(item)) ? 'CSV' : 'Sheet', tone: 'tone-success' };
  }
  return { label: item.docType || 'Doc', tone: 'tone-info' };
}

/** Judges an audit row's level, category and message together. A row that the log calls a warning is one. */
export function cocBadgeCls(text: string): 'audit' | 'warn' | 'info' {
  if (/^(warning|error)\b|mismatch/i.test(text)) return 'warn';
  if (/integrity|verify|export|audit|package|finding/i.test(text)) return 'audit';
  return /warn|error|delet/i.test(text) ? 'warn' : 'info';
}

const BADGE_LABELS: readonly (readonly [words: RegExp, label: string])[] = [
  [/mismatch/i, 'WARN'],
  [/integrity|verify/i, 'AUDIT'],
  [/export|package/i, 'EXPORT'],
  [/audit/i, 'AUDIT'],
  [/warn/i, 'WARN'],
  [/^error$/i, 'ERROR'],
];

/** The level of a warning or an error, as the report prints it; else what the message is about. */
export function cocBadgeLabel(level: string, message: string): string {
  const judged = /^(warning|error)$/i.test(level) ? level : message;
  return BADGE_LABELS.find(([words]) => words.test(judged))?.[1] ?? 'INFO';
}

/** `encodeURI` leaves "#" and "?" alone, and either would end the path. */
export function fileUrlOf(path: string): string {
  const encoded = encodeURI(path.replaceAll('\\', '/')).replace(/[#?]/g, encodeURIComponent);
  return `file://${encoded.startsWith('/') ? '' : '/'}${encoded}`;
}
