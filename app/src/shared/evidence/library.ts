import type { EvidenceItem } from '../cases/evidence-item.ts';

export const LIBRARY_PAGE_SIZE = 250;

export const FILE_KINDS = ['video', 'images', 'spreadsheets', 'documents', 'other'] as const;
export type FileKind = (typeof FILE_KINDS)[number];

/** The filters of the evidence library. A value that the host doesn't know is ignored. */
export interface EvidenceLibraryQuery {
  readonly search?: string;
  readonly caseId?: number;
  /** "coc" lists only items in the chain of custody. */
  readonly itemType?: string;
  /** A `FileKind`. */
  readonly fileType?: string;
  /** "flagged" or "hasComments". */
  readonly flag?: string;
  /** Calendar days as YYYY-MM-DD, both included. */
  readonly dateFrom?: string;
  readonly dateTo?: string;
  /** The instants at which the user's local day `dateFrom` and the day after `dateTo` begin. */
  readonly dateFromUtc?: string;
  readonly dateToUtcExclusive?: string;
  /** "asc" for oldest first; anything else is newest first. */
  readonly sortDate?: string;
  /** The `nextCursor` of the previous page. */
  readonly cursor?: string;
}

export interface EvidenceLibraryItem
  extends Pick<
    EvidenceItem,
    | 'id'
    | 'originalName'
    | 'storedName'
    | 'path'
    | 'docType'
    | 'classificationCode'
    | 'priorityTag'
    | 'exportSelected'
    | 'sizeBytes'
    | 'mimeType'
    | 'importedBy'
    | 'eventAt'
    | 'flags'
    | 'note'
    | 'createdAt'
    | 'itemType'
    | 'verifiedAt'
    | 'lastVerifyResult'
  > {
  readonly caseId: number;
  readonly caseNo: string | null;
  readonly caseTitle: string;
  readonly packagedAt: string;
  /** Of the latest custody event, if its check did not pass. */
  readonly exceptionReason: string | null;
}

/** A library item as the page receives it. */
export interface LocatedLibraryItem extends EvidenceLibraryItem {
  readonly fileExists: boolean;
}

export interface LibraryCase {
  readonly id: number;
  readonly caseNo: string;
  readonly caseTitle: string;
  readonly count: number;
}

/** Counts over all items of open cases, whatever the filters. */
export interface EvidenceLibrarySummary {
  readonly total: number;
  readonly totalSizeBytes: number;
  readonly flagged: number;
  readonly hasComments: number;
  readonly coc: number;
  readonly fileTypes: Readonly<Record<FileKind, number>>;
  readonly cases: readonly LibraryCase[];
}

export interface EvidenceLibraryPage<Item = EvidenceLibraryItem> {
  readonly items: readonly Item[];
  readonly pageSize: number;
  /** How many items match the filters, on all pages together. */
  readonly total: number;
  readonly hasNext: boolean;
  readonly nextCursor: string | null;
  readonly summary: EvidenceLibrarySummary;
}

/** How many items of open cases carry each value, trimmed and in upper case. Items without one count under ''. */
export interface EvidenceUsageCounts {
  readonly docTypes: Readonly<Record<string, number>>;
  readonly priorities: Readonly<Record<string, number>>;
  readonly classifications: Readonly<Record<string, number>>;
}
