/*
 * Composes the state of a map workspace from its plans, its state row and its snapshots, and
 * decides what a map shows. `getMapState` lets the plan part resolve the workspace and reads the
 * rest under the id it returns. `readMap` builds on that state and takes items and plan from the
 * recorded scene, or from the live rows if there is none to read. Nothing is written here.
 */
import type { MapArtifact, MapItem, MapState, ShownMapState } from '../../shared/cases/map-records.ts';
import { shownPlanOf } from '../../shared/maps/building-plan.ts';
import { readStoredScene, type ShownPlan } from '../../shared/maps/incident-map-scene.ts';
import { OUTSIDE_COVERAGE } from '../../shared/maps/provider-policy.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { mapMapArtifactRow } from './map-artifact-row.ts';
import type { MapItems } from './map-items.ts';
import type { MapPlans } from './map-plans.ts';

/**
 * Items and plan come from the same source, either both from the scene or both live. `mapState` is
 * read from the rows in both cases, so its active plan can differ from `shownPlan`.
 */
export interface ShownMap {
  readonly mapState: MapState;
  readonly mapItems: readonly MapItem[];
  readonly shownPlan: ShownPlan | null;
}

export interface MapStates {
  /** Without a workspace id, that of the case's first workspace. */
  getMapState(caseId: number, workspaceId?: string | null): MapState;
  /** What a map shows. Of a locked one, that is what its lock recorded, whatever its rows and records say since. */
  readMap(caseId: number, workspaceId?: string | null): ShownMap;
  /** The snapshot of any case, whether its workspace is still locked or not. */
  getMapArtifact(artifactId: string): MapArtifact | null;
  /** Every snapshot of the workspace, oldest first. */
  listMapArtifacts(caseId: number, workspaceId: string): MapArtifact[];
}

/**
 * Drops the scene both as an object and as text, and leaves the given state unchanged.
 */
export function withoutScene({ currentArtifact, ...state }: MapState): ShownMapState {
  if (!currentArtifact) return { ...state, currentArtifact };
  // The first two are named only to keep them out of `artifact`.
  const { scene, sceneJson, ...artifact } = currentArtifact;
  return { ...state, currentArtifact: artifact };
}

export function createMapStates(
  { statements }: CaseUnit,
  { getMapPlanState, listMapItems }: Pick<MapPlans, 'getMapPlanState'> & Pick<MapItems, 'listMapItems'>,
): MapStates {
  function getMapState(caseId: number, workspaceId?: string | null): MapState {
    const plans = getMapPlanState(caseId, workspaceId);
    // May be undefined. The map then counts as unlocked, without a view or a heat map.
    const state = statements.stmtGetMapWorkspaceState.get(caseId, plans.workspaceId);
    // Undefined without any snapshot, which gives null below. Null if the latest scene names no
    // dataset, which gives false. The two must stay apart, so `??` wouldn't do here.
    const dataset = statements.stmtGetLatestMapWorkspaceDataset.get(caseId, plans.workspaceId);
    return {
      ...plans,
      locked: state?.is_locked === 1,
      lat: state?.locked_lat ?? null,
      lng: state?.locked_lng ?? null,
      zoom: state?.locked_zoom ?? null,
      width: state?.locked_width ?? null,
      height: state?.locked_height ?? null,
      currentArtifact: mapMapArtifactRow(statements.stmtGetMapArtifact.get(state?.current_artifact_id ?? '')),
      lockedWithoutMap: dataset === undefined ? null : dataset === OUTSIDE_COVERAGE,
      heatmapEnabled: state?.heatmap_enabled === 1,
      heatmapRadius: state?.heatmap_radius ?? null,
      heatmapBlur: state?.heatmap_blur ?? null,
      heatmapOpacity: state?.heatmap_opacity ?? null,
      heatmapGradient: readJsonList(state?.heatmap_gradient_json ?? null),
      updatedAt: state?.updated_at ?? '',
    };
  }

  return {
    getMapState,

    readMap(caseId, workspaceId) {
      const mapState = getMapState(caseId, workspaceId);
      // Unlocking clears the current snapshot, so an unlocked map falls through to its live rows.
      // So does a locked one whose scene can't be read.
      const scene = readStoredScene(mapState.currentArtifact?.scene);
      return scene
        ? { mapState, mapItems: scene.items, shownPlan: scene.buildingPlan }
        : {
            mapState,
            mapItems: listMapItems(caseId, mapState.workspaceId),
            shownPlan: shownPlanOf(mapState),
          };
    },

    getMapArtifact: (artifactId) => mapMapArtifactRow(statements.stmtGetMapArtifact.get(artifactId)),

    listMapArtifacts: (caseId, workspaceId) =>
      statements.stmtListMapWorkspaceArtifacts.all(caseId, workspaceId).map((row) => mapMapArtifactRow(row)),
  };
}
