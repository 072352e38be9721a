import type { Database } from 'better-sqlite3-multiple-ciphers';
import { assertUnbrokenPlans, mapMapPlanRevisionRow } from './map-plan-row.ts';
import type { MapPlanRevisionRow } from './map-statements.ts';

/** A file as the database records it. */
export interface RecordedMapFile {
  /** Below the data folder, with "/". */
  readonly path: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly caseNo: string | null;
  /** "Incident Map 1, lock 3" */
  readonly label: string;
}

/** All files of one kind, and the counts that a backup states of them. */
export interface RecordedMapFiles<Counts extends string = string> {
  readonly files: readonly RecordedMapFile[];
  readonly counts: Readonly<Record<Counts, number>>;
}

/** The snapshots of every locked map, the earlier ones too. */
export function listMapSnapshotFiles(db: Database): RecordedMapFiles<'recordCount'> {
  // Without the scenes, which could fill the memory.
  const rows = db.prepare<[], RecordedMapFile>(`
    SELECT replace(png_relative_path, '\\', '/') AS path, png_sha256 AS sha256, png_size_bytes AS sizeBytes, case_no AS caseNo,
      coalesce(workspaces.name, 'Incident Map') || ', lock ' || lock_sequence AS label
    FROM case_map_artifacts AS artifacts LEFT JOIN cases ON cases.id = artifacts.case_id
    LEFT JOIN case_map_workspaces AS workspaces ON workspaces.id = workspace_id
    ORDER BY artifacts.case_id, lock_sequence`);
  const files = rows.all();
  return { files, counts: { recordCount: files.length } };
}

/** The images of every building plan. The revisions of a plan share one. */
export function listMapPlanFiles(db: Database): RecordedMapFiles<'recordCount' | 'uniqueSourceCount'> {
  const rows = db
    .prepare<[], MapPlanRevisionRow & { readonly caseNo: string | null; readonly mapName: string }>(`
      SELECT revisions.*, case_no AS caseNo, coalesce(workspaces.name, 'Incident Map') AS mapName
      FROM case_map_plan_revisions AS revisions LEFT JOIN cases ON cases.id = revisions.case_id
      LEFT JOIN case_map_workspaces AS workspaces ON workspaces.id = workspace_id
      ORDER BY revisions.case_id, plan_id, revision_number`)
    .all();
  const revisions = rows.map((row) => ({ ...row, ...mapMapPlanRevisionRow(row) }));
  assertUnbrokenPlans(revisions, 'Building-plan backup contains an invalid revision chain.');
  const files = new Map<string, RecordedMapFile>();
  for (const { name, caseNo, mapName, ...revision } of revisions) {
    const { sourceRelativePath: path, sourceSha256: sha256, sourceSizeBytes: sizeBytes } = revision;
    const known = files.get(path.toLowerCase());
    if (known && (known.sha256 !== sha256 || known.sizeBytes !== sizeBytes)) {
      throw new Error('Building-plan revisions disagree about a shared source integrity baseline.');
    }
    files.set(
      path.toLowerCase(),
      known ?? { path, sha256, sizeBytes, caseNo, label: `${mapName}, building plan ${name}` },
    );
  }
  return {
    files: [...files.values()],
    counts: { recordCount: revisions.length, uniqueSourceCount: files.size },
  };
}
