/*
 * Reads the incident maps of a case through prepared statements and turns their rows into records,
 * without writing anything. A caller first gets a workspace by listing or requiring it, then
 * passes it to `readWorkspace`, which takes both the case id and the workspace id from it. A
 * workspace may have no state row; its flags are then off, its measures null and its time of
 * change empty.
 */
import type { CaseBundleMapState } from '../../shared/cases/case-bundle.ts';
import type { MapArtifact, MapItem, MapPlanRevision, MapWorkspace } from '../../shared/cases/map-records.ts';
import { caseNotFound } from '../../shared/errors.ts';
import { readJsonList } from '../json-columns.ts';
import type { MapArtifactRow, MapPlanRevisionRow } from '../maps/map-statements.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { mapItemRecord } from './map-item-record.ts';

export interface CaseMaps {
  listMapWorkspaces(caseId: number): MapWorkspace[];
  /** The case's workspace with this id; without an id its first one. */
  requireMapWorkspace(caseId: number, workspaceId?: string | null): MapWorkspace;
}

interface WorkspaceContent {
  readonly mapItems: MapItem[];
  readonly mapState: CaseBundleMapState;
}

export interface CaseMapReader extends CaseMaps {
  /**
   * `withHistory` only decides whether all artifacts are listed. The current artifact and the plan
   * revisions are read either way.
   */
  readWorkspace(workspace: MapWorkspace, options: { readonly withHistory: boolean }): WorkspaceContent;
}

/** What a case shows of its incident maps. */
export function createCaseMaps({ statements }: CaseUnit): CaseMapReader {
  // An unknown case gives an empty list here, so callers that must tell it from a case without
  // workspaces check first. An empty name gets the default too, not just a missing one.
  const workspacesOf = (caseId: number): MapWorkspace[] =>
    statements.stmtListMapWorkspaces.all(caseId).map((row) => ({
      id: row.id,
      caseId: row.case_id,
      name: row.name || 'Incident Map',
      sortOrder: row.sort_order,
      createdBy: row.created_by,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      locked: row.is_locked === 1,
    }));

  function readWorkspace(
    { id, caseId }: MapWorkspace,
    { withHistory }: { readonly withHistory: boolean },
  ): WorkspaceContent {
    const state = statements.stmtGetMapWorkspaceState.get(caseId, id);
    // Without a current artifact this holds a falsy id or undefined instead of a row, which is why
    // it is tested for truth below.
    const artifact =
      state?.current_artifact_id && statements.stmtGetMapArtifact.get(state.current_artifact_id);
    // Read once for two uses: the active plan is looked up in this list, so an active id that is
    // not among the workspace's own revisions gives null.
    const planRevisions = statements.stmtListMapWorkspacePlanRevisions
      .all(caseId, id)
      .map(planRevisionRecord);
    return {
      mapItems: statements.stmtListMapItemsWorkspace.all(caseId, id).map(mapItemRecord),
      mapState: {
        workspaceId: id,
        locked: state?.is_locked === 1,
        lat: state?.locked_lat ?? null,
        lng: state?.locked_lng ?? null,
        zoom: state?.locked_zoom ?? null,
        width: state?.locked_width ?? null,
        height: state?.locked_height ?? null,
        currentArtifact: artifact ? artifactRecord(artifact) : null,
        heatmapEnabled: state?.heatmap_enabled === 1,
        heatmapRadius: state?.heatmap_radius ?? null,
        heatmapBlur: state?.heatmap_blur ?? null,
        heatmapOpacity: state?.heatmap_opacity ?? null,
        heatmapGradient: readJsonList(state?.heatmap_gradient_json ?? null),
        artifacts: withHistory
          ? statements.stmtListMapWorkspaceArtifacts.all(caseId, id).map(artifactRecord)
          : [],
        activePlan: planRevisions.find(({ id }) => id === state?.active_plan_revision_id) ?? null,
        planRevisions,
        planViewEnabled: state?.plan_view_enabled === 1,
        updatedAt: state?.updated_at ?? '',
      },
    };
  }

  return {
    listMapWorkspaces(caseId) {
      // Without this check an unknown case would look like one that has no maps.
      if (!statements.stmtGetCaseLifecycle.get(caseId)) throw caseNotFound();
      return workspacesOf(caseId);
    },

    requireMapWorkspace(caseId, workspaceId) {
      // Blanks count as no id: ' w2 ' looks for 'w2', while '  ' takes the first workspace.
      const wanted = workspaceId?.trim();
      // Searching only the case's own workspaces keeps an id of another case from being accepted.
      // A case with no workspaces fails below even when no id was given.
      const found = workspacesOf(caseId).find(({ id }) => !wanted || id === wanted);
      if (!found) throw new Error('Incident Map workspace does not belong to this case');
      return found;
    },

    readWorkspace,
  };
}

function artifactRecord(row: MapArtifactRow): MapArtifact {
  return {
    id: row.id,
    caseId: row.case_id,
    workspaceId: row.workspace_id ?? '',
    lockSequence: row.lock_sequence,
    predecessorId: row.predecessor_id,
    sceneJson: row.scene_json,
    scene: readScene(row.scene_json),
    pngRelativePath: row.png_relative_path,
    pngSha256: row.png_sha256,
    pngSizeBytes: row.png_size_bytes,
    actor: row.actor,
    createdAt: row.created_at,
  };
}

/**
 * A scene that cannot be parsed becomes null, so that one damaged artifact does not stop the whole
 * workspace from being read. The record still carries the stored text in `sceneJson`.
 */
function readScene(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return null;
  }
}

/**
 * A revision without a workspace gets '' as its id, as an artifact does; the other columns pass
 * through unchanged, nulls included.
 */
const planRevisionRecord = (row: MapPlanRevisionRow): MapPlanRevision => ({
  id: row.id,
  planId: row.plan_id,
  caseId: row.case_id,
  workspaceId: row.workspace_id ?? '',
  revisionNumber: row.revision_number,
  predecessorId: row.predecessor_id,
  name: row.name,
  sourceOriginalName: row.source_original_name,
  sourceRelativePath: row.source_relative_path,
  sourceSha256: row.source_sha256,
  sourceSizeBytes: row.source_size_bytes,
  sourceMime: row.source_mime,
  sourceWidthPx: row.source_width_px,
  sourceHeightPx: row.source_height_px,
  centerLat: row.center_lat,
  centerLng: row.center_lng,
  edgeLat: row.edge_lat,
  edgeLng: row.edge_lng,
  opacity: row.opacity,
  minZoom: row.min_zoom,
  maxZoom: row.max_zoom,
  viewMode: row.view_mode,
  actor: row.actor,
  createdAt: row.created_at,
});
