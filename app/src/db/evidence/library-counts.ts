/*
 * Counts the evidence of open cases for the library: a summary with totals, kinds and cases, and
 * usage counts per document type, priority and classification. The summary prepares and runs its
 * queries on each call, while the usage query is prepared once and run by the returned function.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  type EvidenceLibrarySummary,
  type EvidenceUsageCounts,
  FILE_KINDS,
  type FileKind,
  type LibraryCase,
} from '../../shared/evidence/library.ts';
import { FILE_KIND, HAS_NOTE, IS_FLAGGED, IS_IN_CUSTODY, IS_IN_OPEN_CASE } from './library-terms.ts';

type Totals = Omit<EvidenceLibrarySummary, 'fileTypes' | 'cases'> & Record<FileKind, number>;

/**
 * `total` gives 0 when there are no rows, where `sum` would give NULL. SQLite refuses the query if
 * the named index is missing, rather than scanning the table.
 */
const TOTALS = `
  SELECT count(*) AS total, total(size_bytes) AS totalSizeBytes,
    count(*) FILTER (WHERE ${IS_FLAGGED}) AS flagged,
    count(*) FILTER (WHERE ${HAS_NOTE}) AS hasComments,
    count(*) FILTER (WHERE ${IS_IN_CUSTODY}) AS coc,
    ${FILE_KINDS.map((kind) => `count(*) FILTER (WHERE ${FILE_KIND} = '${kind}') AS ${kind}`).join(', ')}
  FROM evidence INDEXED BY idx_evidence_library WHERE ${IS_IN_OPEN_CASE}`;

const CASES = `
  SELECT id, coalesce(case_no, '') AS caseNo, coalesce(title, '') AS caseTitle, count
  FROM (SELECT case_id, count(*) AS count FROM evidence GROUP BY case_id) JOIN cases ON id = case_id
  WHERE archived = 0 ORDER BY case_no, id`;

export function readLibrarySummary(db: Database): EvidenceLibrarySummary {
  // What is left after the named totals are the counts per kind, so a new total must be named here
  // or it ends up in `fileTypes`.
  const { total, totalSizeBytes, flagged, hasComments, coc, ...fileTypes } = db
    .prepare(TOTALS)
    .get() as Totals;
  const cases = db.prepare<[], LibraryCase>(CASES).all();
  return { total, totalSizeBytes, flagged, hasComments, coc, fileTypes, cases };
}

type UsageColumn = 'doc_type' | 'priority_tag' | 'classification_code';

export function prepareUsageCounts(db: Database): () => EvidenceUsageCounts {
  const usage = db.prepare<[], Record<UsageColumn, string | null> & { count: number }>(`
    SELECT doc_type, priority_tag, classification_code, count(*) AS count
    FROM evidence WHERE ${IS_IN_OPEN_CASE} GROUP BY 1, 2, 3`);

  return () => {
    const groups = usage.all();
    // Folded here and not in SQL, whose `upper` knows only ASCII letters.
    function countBy(column: UsageColumn): Record<string, number> {
      const counts = new Map<string, number>();
      for (const group of groups) {
        // NULL, '' and blanks share the key ''. Groups that differ only in case or outer spaces
        // are added up: 'photo' with 3 and ' Photo' with 2 give 'PHOTO' with 5.
        const value = (group[column] ?? '').trim().toUpperCase();
        counts.set(value, (counts.get(value) ?? 0) + group.count);
      }
      return Object.fromEntries(counts);
    }
    return {
      docTypes: countBy('doc_type'),
      priorities: countBy('priority_tag'),
      classifications: countBy('classification_code'),
    };
  };
}
