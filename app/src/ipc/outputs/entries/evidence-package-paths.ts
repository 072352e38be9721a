/** Where an item in the chain of custody stands in an export package. Paths use "/" and count from its root. */
import { posix } from 'node:path';
import {
  explicitItemType,
  getEvidenceCode,
  getEvidenceItemType,
  type TypedEvidence,
} from '../../../shared/evidence/item-types.ts';
import { safeName, withoutTrailingDots } from '../../../shared/safe-name.ts';
import { fitPackageEntryName } from './package-names.ts';

/** A database row or the page's form of an item. */
export interface NamedEvidence extends TypedEvidence {
  readonly id?: number;
  readonly originalName?: string | null;
  readonly storedName?: string | null;
  readonly original_name?: string | null;
  readonly stored_name?: string | null;
}

const MAX_LABEL_NAME_LENGTH = 40;

/** Such as "EV-0007_Front door CCTV". A physical item's description has no extension to drop. */
export function buildEvidenceExportLabel(item: NamedEvidence): string {
  const name = (item.originalName || item.storedName || item.original_name || item.stored_name || '').trim();
  const isDescription =
    explicitItemType(item) === 'physical' && (item.originalName || item.original_name)?.trim();
  const stem = isDescription ? name : name.slice(0, name.length - posix.extname(name).length);
  const cut = safeName(withoutTrailingDots(stem) || 'item')
    .slice(0, MAX_LABEL_NAME_LENGTH)
    .replace(/[\ud800-\udbff]$/, ''); // The cut may leave half a character, which no archive can store.
  return `${getEvidenceCode(item)}_${withoutTrailingDots(cut) || 'item'}`;
}

export const buildEvidenceExportRelativeDir = (item: NamedEvidence): string =>
  `Evidence/${getEvidenceItemType(item) === 'physical' ? 'Physical' : 'Digital'}/${buildEvidenceExportLabel(item)}`;

export const buildEvidenceCocPdfRelativePath = (item: NamedEvidence): string =>
  `${buildEvidenceExportRelativeDir(item)}/${buildEvidenceExportLabel(item)}_COC.pdf`;

export const buildEvidenceCocAttachmentName = (item: NamedEvidence, rawName: string): string =>
  fitPackageEntryName({
    directory: buildEvidenceExportRelativeDir(item),
    prefix: `${getEvidenceCode(item)}_COC_`,
    name: withoutTrailingDots(safeName(rawName.trim())) || 'file',
  });

export const buildEvidenceCocAttachmentRelativePath = (item: NamedEvidence, rawName: string): string =>
  `${buildEvidenceExportRelativeDir(item)}/${buildEvidenceCocAttachmentName(item, rawName)}`;
