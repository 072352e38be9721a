import { isDeepStrictEqual } from 'node:util';
import type { MapArtifact, MapState } from '../../shared/cases/map-records.ts';
import { QelError } from '../../shared/errors.ts';
import type { LockedMapView } from '../../shared/maps/locked-view.ts';
import { createLastGivenNumber } from '../given-numbers.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { MapStates } from './map-state.ts';
import type { MapWorkspaces } from './map-workspaces.ts';

/** What a locked map's picture depends on. It differs after any change of the case. */
export interface MapLockContext {
  readonly workspaceId: string;
  readonly workspaceName: string;
  readonly caseUpdatedAt: string;
  readonly latestArtifactId: string | null;
}

export interface NewMapSnapshot {
  readonly artifact: Pick<
    MapArtifact,
    'id' | 'sceneJson' | 'pngRelativePath' | 'pngSha256' | 'pngSizeBytes' | 'createdAt'
  >;
  readonly view: LockedMapView;
  /** As it was when the scene was read. */
  readonly context: MapLockContext;
  readonly actor: string;
}

/**
 * A workspace is locked with a picture, its artifact, and unlocked without one. Every lock adds an artifact after the
 * workspace's latest one, also when the workspace is locked already. Artifacts stay until the case is purged.
 */
export interface MapLocks {
  /** Throws for a case that can't be changed. Without a workspace id, takes the case's first workspace. */
  getMapLockContext(caseId: number, workspaceId?: string | null): MapLockContext;
  /** Throws if the case has changed since the context was read. */
  assertMapLockContext(caseId: number, expected: MapLockContext): void;
  /** Locks the workspace. The picture must be at its place. */
  publishMapSnapshot(caseId: number, given: NewMapSnapshot): MapState;
  unlockMapSnapshot(
    caseId: number,
    given: { readonly workspaceId?: string | null; readonly actor: string },
  ): MapState;
}

export function createMapLocks(
  { db, statements, assertCaseMutable, changeCase }: CaseUnit,
  {
    requireMapWorkspace,
    getMapState,
  }: Pick<MapWorkspaces, 'requireMapWorkspace'> & Pick<MapStates, 'getMapState'>,
): MapLocks {
  const caseUpdatedAt = db
    .prepare<[id: number], string | null>('SELECT updated_at FROM cases WHERE id = ?')
    .pluck();
  const lastGiven = createLastGivenNumber(db);

  function getMapLockContext(caseId: number, workspaceId?: string | null): MapLockContext {
    assertCaseMutable(caseId);
    const { id, name } = requireMapWorkspace(caseId, workspaceId);
    return {
      workspaceId: id,
      workspaceName: name,
      caseUpdatedAt: caseUpdatedAt.get(caseId) ?? '',
      latestArtifactId: statements.stmtGetLatestMapWorkspaceArtifactId.get(caseId, id) ?? null,
    };
  }

  function assertMapLockContext(caseId: number, expected: MapLockContext): void {
    if (isDeepStrictEqual(getMapLockContext(caseId, expected.workspaceId), expected)) return;
    throw new QelError(
      'QEL_MAP_LOCK_CONFLICT',
      'Incident Map changed before the retained snapshot could be published.',
    );
  }

  return {
    getMapLockContext,
    assertMapLockContext,

    publishMapSnapshot: (caseId, { artifact, view, context, actor }) =>
      changeCase(caseId, actor, { category: 'Maps' }, (now) => {
        assertMapLockContext(caseId, context);
        const { workspaceId, workspaceName, latestArtifactId: predecessorId } = context;
        const lastLock = statements.stmtGetLastMapLockSequence.get(caseId) ?? 0;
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
        const { id, name } = requireMapWorkspace(caseId, workspaceId);
        const before = getMapState(caseId, id);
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
