/** `file` is an ordinary file, `evidence_file` a file in the chain of custody, `physical` an item without a file. */
export type EvidenceItemType = 'file' | 'evidence_file' | 'physical';

/** A database row or the page's form of an item. */
export interface TypedEvidence {
  readonly itemType?: string | null;
  readonly item_type?: string | null;
  readonly path?: string | null;
}

/** The recorded type in lower case, or '' for an item without one. */
export const explicitItemType = (item: TypedEvidence): string =>
  (item.itemType || item.item_type || '').toLowerCase();

export const getEvidenceItemType = (item: TypedEvidence): string =>
  explicitItemType(item) || (item.path ? 'file' : 'physical');

export const isStandardFileExportItem = (item: TypedEvidence): boolean =>
  getEvidenceItemType(item) === 'file';

export const isFileBackedEvidence = (item: TypedEvidence): boolean =>
  ['file', 'evidence_file'].includes(getEvidenceItemType(item));

/** The items that a report lists as files. */
export const filterReportFileEntriesForFeatures = <Item extends TypedEvidence>(
  items: readonly Item[],
): Item[] => items.filter(isFileBackedEvidence);

export const isChainOfCustodyEvidence = (item: TypedEvidence): boolean =>
  ['physical', 'evidence_file'].includes(getEvidenceItemType(item));

/** The item's reference, such as "EV-0007". */
export const getEvidenceCode = ({ id }: { readonly id?: number | null }): string =>
  `EV-${String(id && id > 0 ? id : 0).padStart(4, '0')}`;
