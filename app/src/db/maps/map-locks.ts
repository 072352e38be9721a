/*
 * Locks and unlocks the view of a map workspace, each as one change of the case made through
 * changeCase. A lock adds an artifact row and then points the workspace at it. Both read the state
 * back with getMapState after writing, so callers get what is stored and not an echo of what they
 * passed in. Lock numbers are counted across the case, while the chain of predecessors stays
 * within one workspace.
 */
import type { MapArtifact, MapState } from '../../shared/cases/map-records.ts';
import type { LockedMapView } from '../../shared/maps/locked-view.ts';
import { createLastGivenNumber } from '../given-numbers.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { MapStates } from './map-state.ts';
import type { MapWorkspaces } from './map-workspaces.ts';

export interface NewMapSnapshot {
  readonly artifact: Pick<
    MapArtifact,
    'id' | 'sceneJson' | 'pngRelativePath' | 'pngSha256' | 'pngSizeBytes' | 'createdAt'
  >;
  readonly view: LockedMapView;
  readonly workspaceId: string;
  readonly actor: string;
}

/**
 * A workspace is locked with a picture, its artifact, and unlocked without one. Every lock adds an artifact after the
 * workspace's latest one, also when the workspace is locked already. Artifacts stay until the case is purged.
 */
export interface MapLocks {
  /** Locks the workspace. The picture must be at its place, and show what the workspace shows now. */
  publishMapSnapshot(caseId: number, given: NewMapSnapshot): MapState;
  unlockMapSnapshot(
    caseId: number,
    given: { readonly workspaceId?: string | null; readonly actor: string },
  ): MapState;
}

export function createMapLocks(
  { db, statements, changeCase }: CaseUnit,
  {
    requireMapWorkspace,
    getMapState,
  }: Pick<MapWorkspaces, 'requireMapWorkspace'> & Pick<MapStates, 'getMapState'>,
): MapLocks {
  const lastGiven = createLastGivenNumber(db);

  return {
    publishMapSnapshot: (caseId, { artifact, view, workspaceId, actor }) =>
      changeCase(caseId, actor, { category: 'Maps' }, (now) => {
        // Comes before the first write, so a workspace that is refused here gets no artifact.
        const { name: workspaceName } = requireMapWorkspace(caseId, workspaceId);
        // Has to be read before the insert, or the new artifact would be found as its own
        // predecessor. The first lock of a workspace has null.
        const predecessorId = statements.stmtGetLatestMapWorkspaceArtifactId.get(caseId, workspaceId) ?? null;
        const lastLock = statements.stmtGetLastMapLockSequence.get(caseId) ?? 0;
        // With 3 as the highest stored number and 5 as the last one given, the next lock gets 6;
        // the table alone would lead to 4. A case with neither starts at 1.
        const lockSequence = Math.max(lastLock, lastGiven(caseId, 'map lock')) + 1;
        const { id: artifactId, pngSha256, pngSizeBytes } = artifact;
        statements.stmtInsertMapWorkspaceArtifact.run({
          id: artifactId,
          case_id: caseId,
          workspace_id: workspaceId,
          lock_sequence: lockSequence,
          predecessor_id: predecessorId,
          scene_json: artifact.sceneJson,
          png_relative_path: artifact.pngRelativePath,
          png_sha256: pngSha256,
          png_size_bytes: pngSizeBytes,
          actor,
          created_at: artifact.createdAt,
        });
        // Follows the insert because current_artifact_id names the row just added. The time here
        // is that of the change, while the artifact keeps its own createdAt.
        statements.stmtLockMapWorkspace.run({
          workspace_id: workspaceId,
          case_id: caseId,
          locked_lat: view.lat,
          locked_lng: view.lng,
          locked_zoom: view.zoom,
          locked_width: view.width,
          locked_height: view.height,
          current_artifact_id: artifactId,
          updated_at: now,
        });
        // The wording depends on an earlier artifact, not on the present lock, so a lock after an
        // unlock is also logged as 'relocked'.
        return {
          result: getMapState(caseId, workspaceId),
          message: `Incident map export view ${predecessorId ? 'relocked' : 'locked'}`,
          meta: {
            artifactId,
            workspaceId,
            workspaceName,
            lockSequence,
            predecessorId,
            pngSha256,
            pngSizeBytes,
          },
        };
      }),

    unlockMapSnapshot: (caseId, { workspaceId, actor }) =>
      changeCase(caseId, actor, { category: 'Maps' }, (now) => {
        // The caller may leave out the workspace, so the id used from here on is the one that
        // requireMapWorkspace returns.
        const { id, name } = requireMapWorkspace(caseId, workspaceId);
        // Read before the unlock, since the log entry names the artifact that was current until
        // then.
        const before = getMapState(caseId, id);
        // Nothing is written for a workspace that isn't locked, and the result goes back without a
        // message.
        if (!before.locked) return { result: before };
        statements.stmtUnlockMapWorkspace.run(now, id);
        return {
          result: getMapState(caseId, id),
          message: 'Incident map export view unlocked',
          meta: {
            workspaceId: id,
            workspaceName: name,
            previousArtifactId: before.currentArtifact?.id ?? null,
          },
        };
      }),
  };
}
