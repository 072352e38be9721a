/**
 * Numbers stand on papers, labels and bags. When a purge or a restore removes the rows that had them, the table
 * `given_numbers` keeps the highest ones, so that nothing new gets a number twice.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';

/** What is numbered within a case. "case" stands for the number of the case itself. */
type Series =
  | 'case'
  | 'statement'
  | `revision of statement ${number}`
  | 'package'
  | 'map lock'
  | `revision of plan ${string}`;

/** Stands for a case folder that was there before an empty database began. */
const EARLIER_FOLDER = 'folder of an earlier database';

/** Where a case's numbers stand, each as a query for the columns `case_id`, `series` and `number`. */
const sourcesIn = (schema: string): readonly string[] => [
  `SELECT id AS case_id, 'case' AS series, 1 AS number FROM ${schema}.cases`,
  `SELECT case_id, 'statement' AS series, statement_number AS number FROM ${schema}.case_statements`,
  `SELECT case_id, 'revision of statement ' || statement_number AS series, revision_number AS number
    FROM ${schema}.case_statements`,
  `SELECT case_id, 'package' AS series, last_version AS number FROM ${schema}.package_version_sequences`,
  `SELECT case_id, 'map lock' AS series, lock_sequence AS number FROM ${schema}.case_map_artifacts`,
  // Not of a purged case, whose plans never come back.
  `SELECT case_id, 'revision of plan ' || plan_id AS series, revision_number AS number
    FROM ${schema}.case_map_plan_revisions WHERE :caseId IS NULL`,
];

/**
 * Keeps the numbers that one case has given, or all cases of an attached database. `attempt` runs each step: of a damaged
 * database, it may pass over those that fail.
 */
export function keepGivenNumbers(
  db: Database,
  {
    schema = 'main',
    caseId = null,
    attempt = (step) => step(),
  }: {
    readonly schema?: string;
    readonly caseId?: number | null;
    readonly attempt?: (step: () => void) => void;
  },
): void {
  const keep = (numbers: string) =>
    attempt(() => {
      db.prepare(`
        INSERT INTO main.given_numbers (case_no, series, last_number) ${numbers}
        ON CONFLICT DO UPDATE SET last_number = max(last_number, excluded.last_number)`).run({ caseId });
    });
  for (const source of sourcesIn(schema)) {
    keep(`
      SELECT case_no, series, max(number) FROM (${source}) JOIN ${schema}.cases ON cases.id = case_id
      WHERE case_no <> '' AND (:caseId IS NULL OR case_id = :caseId)
      GROUP BY case_no, series`);
  }
  // A restored database knows its own folders.
  keep(`
    SELECT case_no, series, last_number FROM ${schema}.given_numbers
    WHERE :caseId IS NULL AND series <> '${EARLIER_FOLDER}'`);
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

/** Whether the ids of cases have begun, be it with `beginAfter` or with a case. */
export const haveIdsBegun = (db: Database): boolean =>
  db.prepare("SELECT 1 FROM sqlite_sequence WHERE name = 'cases'").get() !== undefined;

/** SQL for the case folders that hold originals of a missing or damaged database. */
export const EARLIER_CASE_FOLDERS = `SELECT 0 AS id, case_no FROM given_numbers WHERE series = '${EARLIER_FOLDER}'`;

/** Lets a new database begin after these ids, and leave out these case numbers unless a user enters one. */
export function beginAfter(
  db: Database,
  {
    caseNumbers,
    caseFolders,
    ...lastIds
  }: {
    readonly cases: number;
    readonly evidence: number;
    readonly caseNumbers: readonly string[];
    readonly caseFolders: readonly string[];
  },
): void {
  const begin = db.prepare(`
    INSERT INTO sqlite_sequence (name, seq) SELECT :table, CAST(:last AS INTEGER)
    WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = :table)`);
  const keep = db.prepare(`
    INSERT INTO given_numbers (case_no, series, last_number) SELECT value, ?, 1 FROM json_each(?) WHERE true
    ON CONFLICT DO NOTHING`);
  db.transaction(() => {
    for (const [table, last] of Object.entries(lastIds)) begin.run({ table, last });
    keep.run('case', JSON.stringify(caseNumbers));
    keep.run(EARLIER_FOLDER, JSON.stringify(caseFolders));
  }).immediate();
}
