import type { Database } from 'better-sqlite3-multiple-ciphers';

const COUNTED_TABLES = {
  cases: 'cases',
  evidence: 'evidence',
  tasks: 'tasks',
  findings: 'findings',
  comments: 'comments',
  mapArtifacts: 'case_map_artifacts',
  mapPlanRevisions: 'case_map_plan_revisions',
  reconMapClips: 'recon_map_clips',
} as const;

type CountName = keyof typeof COUNTED_TABLES;
const COUNT_NAMES = Object.keys(COUNTED_TABLES) as CountName[];

/** How many rows the backup's tables hold. A table that is absent has none. */
export type BackupSourceCounts = Readonly<Record<CountName, number>>;

export function countSourceRows(db: Database, present: ReadonlySet<string>): BackupSourceCounts {
  const entries = COUNT_NAMES.map((name) => {
    const table = COUNTED_TABLES[name];
    return [name, present.has(table) ? countRows(db, table) : 0];
  });
  return Object.fromEntries(entries);
}

/** A note for each table whose number of rows differs from the backup's. Artifacts are proven one by one elsewhere. */
export function compareCounts(
  db: Database,
  present: ReadonlySet<string>,
  expected: BackupSourceCounts,
): string[] {
  return COUNT_NAMES.flatMap((name) => {
    const table = COUNTED_TABLES[name];
    if (name === 'mapArtifacts' || !present.has(table)) return [];
    const actual = countRows(db, table);
    return actual === expected[name] ? [] : [`${table}: expected ${expected[name]}, got ${actual}`];
  });
}

/** Reads the table itself, since an index of a damaged file can hold another number of entries. */
const countRows = (db: Database, table: string): number =>
  db.prepare<[], number>(`SELECT count(*) FROM ${table} NOT INDEXED`).pluck().get() ?? 0;
