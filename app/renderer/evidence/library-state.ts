import type { EvidenceLibraryQuery } from '../../src/shared/evidence/library.ts';
import { startOfLocalDate } from '../../src/shared/values/local-date.ts';

/** The groups of the filter column. Each holds one value, 'all' for no filter. */
export type FilterGroup = 'caseId' | 'itemType' | 'fileType' | 'flag';

export interface LibraryFilters extends Readonly<Record<FilterGroup, string>> {
  /** Local calendar days as YYYY-MM-DD, or ''. */
  readonly dateFrom: string;
  readonly dateTo: string;
  readonly search: string;
  readonly sortDate: 'asc' | 'desc';
}

export interface LibraryFilterState {
  filters: LibraryFilters;
  viewMode: 'list' | 'grid';
  /** The cursors that led to the shown page: none on the first page, one on the second. */
  pageCursors: readonly string[];
  nextCursor: string | null;
  /** The names of the selected items, by id. The selection outlasts paging and filtering. */
  readonly selected: Map<number, string>;
}

export const createLibraryState = (): LibraryFilterState => ({
  filters: {
    caseId: 'all',
    itemType: 'all',
    fileType: 'all',
    flag: 'all',
    dateFrom: '',
    dateTo: '',
    search: '',
    sortDate: 'desc',
  },
  viewMode: 'list',
  pageCursors: [],
  nextCursor: null,
  selected: new Map(),
});

/** The instant at which a local day begins; '' for a text that names no day. */
const localDayStartUtc = (day: string, addDays = 0): string =>
  /^\d{4}-\d{2}-\d{2}$/.test(day) ? startOfLocalDate(day, addDays).toISOString() : '';

export const libraryQuery = (
  { caseId, ...filters }: LibraryFilters,
  cursor: string | undefined,
): EvidenceLibraryQuery => ({
  ...filters,
  ...(caseId !== 'all' && { caseId: Number(caseId) }),
  ...(cursor !== undefined && { cursor }),
  dateFromUtc: localDayStartUtc(filters.dateFrom),
  dateToUtcExclusive: localDayStartUtc(filters.dateTo, 1),
});
