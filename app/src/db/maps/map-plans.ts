import { randomUUID } from 'node:crypto';
import type {
  MapPlanPlacement,
  MapPlanRevision,
  MapPlanState,
  MapWorkspace,
} from '../../shared/cases/map-records.ts';
import { QelError } from '../../shared/errors.ts';
import { revisionLabel } from '../../shared/statements/statement-record.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { mapMapPlanRevisionRow, toMapPlanRevisionRow } from './map-plan-row.ts';

import type { ChangeMap, MapWorkspaces } from './map-workspaces.ts';

/** What the publication of a plan depends on. Edits of items or of the rest of the case don't change it. */
export interface MapPlanContext {
  readonly workspaceId: string;
  readonly latestArtifactId: string | null;
  /** The active revision and all revisions of the workspace, as one text. */
  readonly planRevisionState: string;
}

/** The stored image of a plan, as its revisions record it. */
export type MapPlanSource = Pick<
  MapPlanRevision,
  | 'sourceOriginalName'
  | 'sourceRelativePath'
  | 'sourceSha256'
  | 'sourceSizeBytes'
  | 'sourceMime'
  | 'sourceWidthPx'
  | 'sourceHeightPx'
>;

export interface NewMapPlanRevision {
  readonly workspaceId?: string | null;
  /** Refuses the revision if the workspace has changed since. */
  readonly expectedPlanContext?: MapPlanContext;
  readonly planId: string;
  /** The plan's latest revision; null for a new plan. */
  readonly predecessorId: string | null;
  readonly placement: UncheckedPlacement;
  readonly source: MapPlanSource;
  readonly actor: string;
}

/** As the page sends it. */
type UncheckedPlacement = { readonly [Member in keyof MapPlanPlacement]?: unknown };

interface PlanChange {
  readonly workspaceId?: string | null;
  readonly actor: string;
}

/** Without a workspace id, each works on the case's first workspace. */
export interface MapPlans {
  /** Plan by plan, each from its first revision to its latest. */
  listMapPlanRevisions(caseId: number, workspaceId?: string | null): MapPlanRevision[];
  getMapPlanState(caseId: number, workspaceId?: string | null): MapPlanState;
  /** Throws for a case that can't be changed. */
  getMapPlanContext(caseId: number, workspaceId?: string | null): MapPlanContext;
  /** Throws if the workspace has changed since the context was read. */
  assertMapPlanContext(caseId: number, expected: MapPlanContext): void;
  /** Adds a revision and shows it. */
  publishMapPlanRevision(caseId: number, given: NewMapPlanRevision): MapPlanRevision;
  /** Shows any revision of the workspace, not only a latest one. */
  activateMapPlanRevision(caseId: number, revisionId: string, change: PlanChange): MapPlanState;
  deactivateMapPlan(caseId: number, change: PlanChange): MapPlanState;
  setMapPlanView(caseId: number, change: PlanChange & { readonly enabled: unknown }): MapPlanState;
}

export function createMapPlans(
  { statements, assertCaseMutable }: CaseUnit,
  { requireMapWorkspace }: Pick<MapWorkspaces, 'requireMapWorkspace'>,
  changeMap: ChangeMap,
): MapPlans {
  /** Throws if the revisions don't form one unbroken line for each plan. */
  function revisionsOf({ id, caseId }: MapWorkspace): MapPlanRevision[] {
    const revisions = statements.stmtListMapWorkspacePlanRevisions.all(caseId, id).map(mapMapPlanRevisionRow);
    revisions.forEach((revision, index) => {
      const before = revisions[index - 1];
      const previous = before?.planId === revision.planId ? before : undefined;
      const isNext =
        revision.revisionNumber === (previous?.revisionNumber ?? 0) + 1 &&
        revision.predecessorId === (previous?.id ?? null);
      if (!isNext) {
        throw new Error('Building plan revision history is not valid for this Incident Map workspace');
      }
    });
    return revisions;
  }

  function stateOf(workspace: MapWorkspace): MapPlanState {
    const state = statements.stmtGetMapWorkspaceState.get(workspace.caseId, workspace.id);
    const planRevisions = revisionsOf(workspace);
    const activeId = state?.active_plan_revision_id;
    const activePlan = planRevisions.find(({ id }) => id === activeId) ?? null;
    if (activeId && !activePlan) {
      throw new Error('Active building plan revision does not belong to this Incident Map workspace');
    }
    const planViewEnabled = state?.plan_view_enabled === 1;
    if (planViewEnabled && !activePlan) {
      throw new Error('Building plan view is enabled without an active revision');
    }
    return { workspaceId: workspace.id, activePlan, planRevisions, planViewEnabled };
  }

  function contextOf(workspace: MapWorkspace): MapPlanContext {
    const { activePlan, planRevisions } = stateOf(workspace);
    return {
      workspaceId: workspace.id,
      latestArtifactId:
        statements.stmtGetLatestMapWorkspaceArtifact.get(workspace.caseId, workspace.id)?.id ?? null,
      planRevisionState: JSON.stringify([activePlan?.id ?? null, planRevisions.map(({ id }) => id)]),
    };
  }

  function assertMapPlanContext(caseId: number, expected: MapPlanContext): void {
    const current = contextOf(requireMapWorkspace(caseId, expected.workspaceId));
    if (
      current.latestArtifactId !== expected.latestArtifactId ||
      current.planRevisionState !== expected.planRevisionState
    ) {
      throw new QelError(
        'QEL_MAP_LOCK_CONFLICT',
        'Incident Map changed before the building plan could be published.',
      );
    }
  }

  function show(
    { id, caseId }: MapWorkspace,
    revisionId: string | null,
    enabled: boolean,
    now: string,
  ): void {
    statements.stmtSetMapPlanWorkspaceState.run({
      workspace_id: id,
      case_id: caseId,
      active_plan_revision_id: revisionId,
      plan_view_enabled: enabled ? 1 : 0,
      updated_at: now,
    });
  }

  return {
    listMapPlanRevisions: (caseId, workspaceId) => revisionsOf(requireMapWorkspace(caseId, workspaceId)),

    getMapPlanState: (caseId, workspaceId) => stateOf(requireMapWorkspace(caseId, workspaceId)),

    getMapPlanContext(caseId, workspaceId) {
      assertCaseMutable(caseId);
      return contextOf(requireMapWorkspace(caseId, workspaceId));
    },

    assertMapPlanContext,

    publishMapPlanRevision: (caseId, given) =>
      changeMap(caseId, given.workspaceId, given.actor, (workspace, now) => {
        const { expectedPlanContext, planId, predecessorId, placement, source, actor } = given;
        if (expectedPlanContext) assertMapPlanContext(caseId, expectedPlanContext);
        const owner = statements.stmtGetMapWorkspacePlanOwner.get(planId);
        if (owner && owner.workspace_id !== workspace.id) {
          throw new Error('Building plan belongs to another Incident Map workspace');
        }
        const latest = revisionsOf(workspace).findLast((revision) => revision.planId === planId);
        if (predecessorId !== (latest?.id ?? null)) {
          throw new Error(
            'Building plan revisions must extend the latest revision; branches are not allowed',
          );
        }
        const revision = mapMapPlanRevisionRow({
          id: randomUUID(),
          plan_id: planId,
          case_id: caseId,
          workspace_id: workspace.id,
          revision_number: (latest?.revisionNumber ?? 0) + 1,
          predecessor_id: predecessorId,
          name: placement.name,
          source_original_name: source.sourceOriginalName,
          source_relative_path: source.sourceRelativePath,
          source_sha256: source.sourceSha256,
          source_size_bytes: source.sourceSizeBytes,
          source_mime: source.sourceMime,
          source_width_px: source.sourceWidthPx,
          source_height_px: source.sourceHeightPx,
          center_lat: placement.centerLat,
          center_lng: placement.centerLng,
          edge_lat: placement.edgeLat,
          edge_lng: placement.edgeLng,
          opacity: placement.opacity,
          min_zoom: placement.minZoom,
          max_zoom: placement.maxZoom,
          view_mode: placement.viewMode,
          actor,
          created_at: now,
        });
        statements.stmtInsertMapWorkspacePlanRevision.run(toMapPlanRevisionRow(revision));
        show(workspace, revision.id, true, now);
        return {
          result: revision,
          message: `Building plan revision published: ${revision.name} ${revisionLabel(revision.revisionNumber)}`,
          meta: {
            workspaceId: workspace.id,
            workspaceName: workspace.name,
            planId,
            revisionId: revision.id,
            revisionNumber: revision.revisionNumber,
            predecessorId,
            sourceSha256: revision.sourceSha256,
            sourceSizeBytes: revision.sourceSizeBytes,
            viewMode: revision.viewMode,
          },
        };
      }),

    activateMapPlanRevision: (caseId, revisionId, { workspaceId, actor }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        const revision = revisionsOf(workspace).find(({ id }) => id === revisionId);
        if (!revision) throw new Error('Building plan revision was not found in this Incident Map workspace');
        const { id, planId, name, revisionNumber } = revision;
        show(workspace, id, true, now);
        return {
          result: stateOf(workspace),
          message: `Building plan revision activated: ${name} ${revisionLabel(revisionNumber)}`,
          meta: { workspaceId: workspace.id, planId, revisionId: id, revisionNumber, enabled: true },
        };
      }),

    deactivateMapPlan: (caseId, { workspaceId, actor }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        const before = stateOf(workspace);
        if (!before.activePlan) return { result: before };
        show(workspace, null, false, now);
        return {
          result: stateOf(workspace),
          message: 'Building plan deactivated',
          meta: { workspaceId: workspace.id, previousRevisionId: before.activePlan.id },
        };
      }),

    setMapPlanView: (caseId, { workspaceId, actor, enabled }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        if (typeof enabled !== 'boolean') throw new Error('Building plan view state must be boolean');
        const revisionId = stateOf(workspace).activePlan?.id ?? null;
        if (enabled && !revisionId) {
          throw new Error('An active building plan is required before enabling its view');
        }
        show(workspace, revisionId, enabled, now);
        return {
          result: stateOf(workspace),
          message: `Building plan view ${enabled ? 'enabled' : 'disabled'}`,
          meta: { workspaceId: workspace.id, revisionId, enabled },
        };
      }),
  };
}
