import {
  type EvidenceLibraryItem,
  type EvidenceLibraryPage,
  type EvidenceUsageCounts,
  LIBRARY_PAGE_SIZE,
} from '../../shared/evidence/library.ts';
import { readText } from '../../shared/values/read.ts';
import { createChangeStamp } from '../change-stamp.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { EXCEPTION_REASON } from './custody-events.ts';
import type { EvidenceRow } from './evidence-statements.ts';
import { prepareUsageCounts, readLibrarySummary } from './library-counts.ts';
import {
  type LibraryCursor,
  type LibraryFilter,
  type LibraryOptions,
  readCursor,
  readLibraryFilter,
  type SortOrder,
  writeCursor,
} from './library-query.ts';
import { CREATED_KEY, DATE_KEY } from './library-terms.ts';

/** The evidence of all cases that aren't archived. */
export interface EvidenceLibrary {
  /** One page, sorted by date. Pages follow each other by a cursor, so a deep page costs no more than the first. */
  listEvidenceLibrary(options?: LibraryOptions): EvidenceLibraryPage;
  getEvidenceUsageCounts(): EvidenceUsageCounts;
  /** Whether reading it would keep the host from answering: then a worker does, with the jobs of `evidenceReader`. */
  hasLargeLibrary(): boolean;
}

const MAX_ITEMS_READ_HERE = 10_000;

interface LibraryRow extends EvidenceRow {
  readonly case_no: string | null;
  readonly title: string | null;
  readonly note: string | null;
  readonly exceptionReason: string | null;
}

type Position = Omit<LibraryCursor, 'sortDate'>;

const SEARCHED_TEXT = ['stored_name', 'original_name', 'case_no', 'title', 'doc_type', 'note']
  .map((column) => `coalesce(${column}, '')`)
  .join(" || ' ' || ");

const WITH_CASE_AND_NOTE = `evidence CROSS JOIN cases ON cases.id = evidence.case_id
  LEFT JOIN evidence_notes ON evidence_notes.evidence_id = evidence.id`;

/** `keep` is for a worker, whose connection is open for one read only. */
export function createEvidenceLibrary(
  { db, runTransaction }: Pick<CaseUnit, 'db' | 'runTransaction'>,
  keep = keepWhileUnchanged(createChangeStamp({ db }).getChangeStamp),
): EvidenceLibrary {
  const rowById = db.prepare<[id: number], LibraryRow>(
    `SELECT evidence.*, case_no, title, note, (
       SELECT ${EXCEPTION_REASON} FROM evidence_custody_events WHERE evidence_id = evidence.id ORDER BY id DESC LIMIT 1
     ) AS exceptionReason
     FROM ${WITH_CASE_AND_NOTE} WHERE evidence.id = ?`,
  );
  const idsContaining = db
    .prepare<[search: string], string>(`
      SELECT json_group_array(evidence.id) FROM ${WITH_CASE_AND_NOTE}
      WHERE archived = 0 AND qel_unicode_includes(${SEARCHED_TEXT}, ?)`)
    .pluck();
  const readSummary = () => keep('summary', '', () => readLibrarySummary(db));
  const findIds = (search: string) => keep('search', search, () => idsContaining.get(search) ?? '[]');

  /** The text is searched once; the count, the page and the following pages all use the ids found. */
  function withSearch(filter: LibraryFilter, search: string): LibraryFilter {
    if (!search) return filter;
    return {
      where: `${filter.where} AND id IN (SELECT value FROM json_each(:foundIds))`,
      values: { ...filter.values, foundIds: findIds(search) },
    };
  }

  const count = ({ where, values }: LibraryFilter): number =>
    Number(
      db
        .prepare(`SELECT count(*) FROM evidence INDEXED BY idx_evidence_library WHERE ${where}`)
        .pluck()
        .get(values),
    );

  /** One more than a page holds, which tells whether a next page exists. */
  function readPositions(
    { where, values }: LibraryFilter,
    order: SortOrder,
    cursor: Position | null,
  ): Position[] {
    const after = order === 'asc' ? '>' : '<';
    // The first comparison adds nothing to the second, but only it lets SQLite seek in the index.
    const afterCursor = `AND ${DATE_KEY} ${after}= :date
      AND (${DATE_KEY}, ${CREATED_KEY}, id) ${after} (:date, :createdAt, :id)`;
    return db
      .prepare<[object], Position>(`
        SELECT ${DATE_KEY} AS date, ${CREATED_KEY} AS createdAt, id
        FROM evidence INDEXED BY idx_evidence_library WHERE ${where} ${cursor ? afterCursor : ''}
        ORDER BY 1 ${order}, 2 ${order}, 3 ${order} LIMIT ${LIBRARY_PAGE_SIZE + 1}`)
      .all({ ...values, ...cursor });
  }

  function listEvidenceLibrary(options: LibraryOptions = {}): EvidenceLibraryPage {
    const sortDate = options.sortDate === 'asc' ? 'asc' : 'desc';
    const cursor = readCursor(options.cursor, sortDate);
    return runTransaction(() => {
      const filter = withSearch(readLibraryFilter(options), readText(options.search));
      const positions = readPositions(filter, sortDate, cursor);
      const page = positions.slice(0, LIBRARY_PAGE_SIZE);
      const last = positions.length > page.length ? page.at(-1) : undefined;
      return {
        items: page.map(({ id }) => libraryItem(rowById.get(id) as LibraryRow)),
        pageSize: LIBRARY_PAGE_SIZE,
        total: count(filter),
        hasNext: last !== undefined,
        nextCursor: last ? writeCursor({ ...last, sortDate }) : null,
        summary: readSummary(),
      };
    });
  }

  const lastId = db.prepare<[], number | null>('SELECT max(id) FROM evidence').pluck();
  return {
    listEvidenceLibrary,
    getEvidenceUsageCounts: prepareUsageCounts(db),
    hasLargeLibrary: () => Number(lastId.get()) > MAX_ITEMS_READ_HERE,
  };
}

/** Keeps the last result of each kind until its argument or the database's change stamp is another. */
export function keepWhileUnchanged(getChangeStamp: () => string) {
  const kept = new Map<string, { readonly key: string; readonly result: unknown }>();
  return <Result>(kind: string, argument: string, read: () => Result): Result => {
    const key = JSON.stringify([getChangeStamp(), argument]);
    const last = kept.get(kind);
    if (last?.key === key) return last.result as Result;
    const result = read();
    kept.set(kind, { key, result });
    return result;
  };
}

const libraryItem = (row: LibraryRow): EvidenceLibraryItem => ({
  id: row.id,
  caseId: row.case_id,
  caseNo: row.case_no,
  caseTitle: row.title ?? '',
  originalName: row.original_name ?? '',
  storedName: row.stored_name ?? '',
  path: row.path ?? '',
  docType: row.doc_type ?? '',
  classificationCode: row.classification_code ?? '',
  priorityTag: row.priority_tag ?? '',
  exportSelected: row.export_selected,
  sizeBytes: row.size_bytes ?? 0,
  mimeType: row.mime_type ?? '',
  importedBy: row.imported_by ?? '',
  eventAt: row.event_at ?? '',
  packagedAt: row.packaged_at ?? '',
  flags: readJsonList(row.flags_json),
  note: row.note ?? '',
  createdAt: row.created_at,
  itemType: row.item_type || 'file',
  verifiedAt: row.verified_at,
  lastVerifyResult: row.last_verify_result,
  exceptionReason: row.exceptionReason,
});
