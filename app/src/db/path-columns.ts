import { relative } from 'node:path';

/** The columns of one table that hold the path of a file. */
export interface PathColumns {
  readonly table: string;
  readonly columns: readonly string[];
  /** Whether the paths are stored relative to the data folder, with either separator. */
  readonly isRelative?: true;
  /** An SQL expression for the case that a row belongs to. */
  readonly caseId: string;
}

const CASE_OF_SESSION = '(SELECT case_id FROM recon_sessions WHERE recon_sessions.id = session_id)';

/**
 * Every column that holds the path of a file. Staging recovery, purge and backup read this list, so a column missing
 * here can lose its files. A vehicle's photo is not in a column: it is `photoOriginalPath` in `cases.vehicles_json`.
 */
export const PATH_COLUMNS: readonly PathColumns[] = [
  { table: 'evidence', columns: ['path', 'image_path', 'attachment_path'], caseId: 'case_id' },
  { table: 'case_people', columns: ['photo_original_path'], caseId: 'case_id' },
  { table: 'case_assets', columns: ['photo_original_path'], caseId: 'case_id' },
  { table: 'case_alarms', columns: ['photo_original_path'], caseId: 'case_id' },
  { table: 'packages', columns: ['file_path'], caseId: 'case_id' },
  { table: 'recon_sources', columns: ['file_path'], caseId: CASE_OF_SESSION },
  { table: 'recon_clips', columns: ['file_path'], caseId: CASE_OF_SESSION },
  {
    table: 'case_statements',
    columns: ['original_relative_path', 'pdf_relative_path', 'signed_copy_relative_path'],
    isRelative: true,
    caseId: 'case_id',
  },
  { table: 'case_map_artifacts', columns: ['png_relative_path'], isRelative: true, caseId: 'case_id' },
  {
    table: 'case_map_plan_revisions',
    columns: ['source_relative_path'],
    isRelative: true,
    caseId: 'case_id',
  },
];

/** By column, an SQL condition: the row names one of the files that `pathParameters` binds. */
const conditions = ({
  columns,
  isRelative,
}: PathColumns): readonly (readonly [value: string, is: string])[] =>
  columns.map((column) => {
    const value = isRelative ? `replace(${column}, '\\', '/')` : column;
    return [value, `IN (SELECT value FROM json_each(@${isRelative ? 'relative' : 'absolute'}Paths))`];
  });

/** An SQL condition: the row names one of the files that `pathParameters` binds. */
export const namesPath = (one: PathColumns): string =>
  conditions(one)
    .map(([value, is]) => `${value} ${is}`)
    .join(' OR ');

/** Queries for those of the files that rows name, one for each column. */
export const selectNamed = (one: PathColumns): string[] =>
  conditions(one).map(([value, is]) => `SELECT ${value} FROM ${one.table} WHERE ${value} ${is}`);

export const pathParameters = (dataDir: string, paths: readonly string[]) => ({
  absolutePaths: JSON.stringify(paths),
  relativePaths: JSON.stringify(paths.map((path) => relative(dataDir, path).replaceAll('\\', '/'))),
});
