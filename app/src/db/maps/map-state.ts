import type { MapArtifact, MapState, ShownMapState } from '../../shared/cases/map-records.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { mapMapArtifactRow } from './map-artifact-row.ts';
import type { MapPlans } from './map-plans.ts';

export interface MapStates {
  /** Without a workspace id, that of the case's first workspace. */
  getMapState(caseId: number, workspaceId?: string | null): MapState;
  /** The snapshot of any case, whether its workspace is still locked or not. */
  getMapArtifact(artifactId: string): MapArtifact | null;
  /** Every snapshot of the workspace, oldest first. */
  listMapArtifacts(caseId: number, workspaceId: string): MapArtifact[];
}

export function withoutScene({ currentArtifact, ...state }: MapState): ShownMapState {
  if (!currentArtifact) return { ...state, currentArtifact };
  const { scene, sceneJson, ...artifact } = currentArtifact;
  return { ...state, currentArtifact: artifact };
}

export const createMapStates = (
  { statements }: CaseUnit,
  { getMapPlanState }: Pick<MapPlans, 'getMapPlanState'>,
): MapStates => ({
  getMapState(caseId, workspaceId) {
    const plans = getMapPlanState(caseId, workspaceId);
    const state = statements.stmtGetMapWorkspaceState.get(caseId, plans.workspaceId);
    return {
      ...plans,
      locked: state?.is_locked === 1,
      lat: state?.locked_lat ?? null,
      lng: state?.locked_lng ?? null,
      zoom: state?.locked_zoom ?? null,
      width: state?.locked_width ?? null,
      height: state?.locked_height ?? null,
      currentArtifact: mapMapArtifactRow(statements.stmtGetMapArtifact.get(state?.current_artifact_id ?? '')),
      heatmapEnabled: state?.heatmap_enabled === 1,
      heatmapRadius: state?.heatmap_radius ?? null,
      heatmapBlur: state?.heatmap_blur ?? null,
      heatmapOpacity: state?.heatmap_opacity ?? null,
      heatmapGradient: readJsonList(state?.heatmap_gradient_json ?? null),
      updatedAt: state?.updated_at ?? '',
    };
  },

  getMapArtifact: (artifactId) => mapMapArtifactRow(statements.stmtGetMapArtifact.get(artifactId)),

  listMapArtifacts: (caseId, workspaceId) =>
    statements.stmtListMapWorkspaceArtifacts.all(caseId, workspaceId).map((row) => mapMapArtifactRow(row)),
});
