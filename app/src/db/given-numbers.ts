/**
 * Numbers stand on papers, labels and bags. When a purge or a restore removes the rows that had them, the table
 * `given_numbers` keeps the highest ones, so that nothing new gets a number twice.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';

/** What is numbered within a case. "case" stands for the number of the case itself. */
type Series = 'case' | 'statement' | `revision of statement ${number}` | 'package' | 'map lock';

/** Keeps the numbers that one case has given, or all cases of an attached database. */
export function keepGivenNumbers(
  db: Database,
  { schema = 'main', caseId = null }: { readonly schema?: string; readonly caseId?: number | null },
): void {
  db.prepare(`
    INSERT INTO main.given_numbers (case_no, series, last_number)
    SELECT case_no, series, max(number) FROM (
      SELECT id AS case_id, 'case' AS series, 1 AS number FROM ${schema}.cases
      UNION ALL SELECT case_id, 'statement', statement_number FROM ${schema}.case_statements
      UNION ALL SELECT case_id, 'revision of statement ' || statement_number, revision_number
        FROM ${schema}.case_statements
      UNION ALL SELECT case_id, 'package', last_version FROM ${schema}.package_version_sequences
      UNION ALL SELECT case_id, 'map lock', lock_sequence FROM ${schema}.case_map_artifacts
    ) JOIN ${schema}.cases ON cases.id = case_id
    WHERE case_no <> '' AND (:caseId IS NULL OR case_id = :caseId)
    GROUP BY case_no, series
    UNION ALL SELECT case_no, series, last_number FROM ${schema}.given_numbers WHERE :caseId IS NULL
    ON CONFLICT DO UPDATE SET last_number = max(last_number, excluded.last_number)`).run({ caseId });
}

/** Returns a function that finds the highest number that a case has lost in this way, or 0. */
export function createLastGivenNumber(db: Database): (caseId: number, series: Series) => number {
  const find = db
    .prepare<[caseId: number, series: Series], number>(`
      SELECT last_number FROM given_numbers JOIN cases USING (case_no) WHERE cases.id = ? AND series = ?`)
    .pluck();
  return (caseId, series) => find.get(caseId, series) ?? 0;
}

/** SQL for every case number that was ever given, as far as this database knows. */
export const GIVEN_CASE_NUMBERS = `(
  SELECT case_no FROM cases UNION ALL SELECT case_no FROM given_numbers WHERE series = 'case')`;
