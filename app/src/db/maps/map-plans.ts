/*
 * Stores the building plans of a case's map workspaces as numbered revisions and records which
 * revision a workspace shows. Reads pass from the rows through `revisionsOf` to `stateOf`, which
 * check the history and the active id before anything is returned. Changes run inside `changeMap`
 * and meet in `show`, which writes the state row and then marks items that have found their place
 * on the map. A caller that prepares a publication beforehand reads a context first and asserts it
 * before publishing, since `publishMapPlanRevision` makes no such comparison itself.
 */
import { randomUUID } from 'node:crypto';
import type {
  MapPlanPlacement,
  MapPlanRevision,
  MapPlanState,
  MapWorkspace,
} from '../../shared/cases/map-records.ts';
import { QelError } from '../../shared/errors.ts';
import { findItemsOnAlignedPlan } from '../../shared/maps/building-plan.ts';
import { revisionLabel } from '../../shared/statements/statement-record.ts';
import { createLastGivenNumber } from '../given-numbers.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { flagToStore } from './map-item-values.ts';
import { assertUnbrokenPlans, mapMapPlanRevisionRow } from './map-plan-row.ts';
import type { MapItemRow, MapPlanRevisionRow } from './map-statements.ts';
import { assertUnlocked, type ChangeMap, type MapWorkspaces } from './map-workspaces.ts';

/** What the publication of a plan depends on. Edits of items or of the rest of the case don't change it. */
export interface MapPlanContext {
  /**
   * The id that was resolved, so that the later check looks at the same workspace even if the
   * caller had named none.
   */
  readonly workspaceId: string;
  /**
   * Null as long as the workspace has no snapshot. A snapshot added in the meantime changes it,
   * even if the workspace has been unlocked again by then.
   */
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

/**
 * Each revision carries placement and image data in full, so a mere realignment has to pass the
 * source of the image again.
 */
export interface NewMapPlanRevision extends PlanChange {
  /** A new one for a new plan. */
  readonly planId: string;
  readonly placement: MapPlanPlacement;
  readonly source: MapPlanSource;
}

/**
 * The actor goes to `changeMap`, and on publication also into the revision row.
 */
interface PlanChange {
  readonly workspaceId?: string | null;
  readonly actor: string;
}

/** Without a workspace id, each works on the case's first workspace. */
export interface MapPlans {
  /** Plan by plan, each from its first revision to its latest. */
  listMapPlanRevisions(caseId: number, workspaceId?: string | null): MapPlanRevision[];
  /**
   * Throws if the stored history or the active revision is inconsistent, rather than returning
   * part of it.
   */
  getMapPlanState(caseId: number, workspaceId?: string | null): MapPlanState;
  /** Throws for a case or a workspace that can't be changed. */
  getMapPlanContext(caseId: number, workspaceId?: string | null): MapPlanContext;
  /** Throws if the workspace has changed since the context was read. */
  assertMapPlanContext(caseId: number, expected: MapPlanContext): void;
  /** Adds a revision after the plan's latest one, and shows it. */
  publishMapPlanRevision(caseId: number, given: NewMapPlanRevision): MapPlanRevision;
  /** Shows any revision of the workspace, not only a latest one. */
  activateMapPlanRevision(caseId: number, revisionId: string, change: PlanChange): MapPlanState;
  /**
   * Switches the view off as well. The revisions stay and can be activated again.
   */
  deactivateMapPlan(caseId: number, change: PlanChange): MapPlanState;
  /**
   * `enabled` is checked at run time and must be a real boolean: 1 or 'true' throws.
   */
  setMapPlanView(caseId: number, change: PlanChange & { readonly enabled: unknown }): MapPlanState;
}

/**
 * Reads find their workspace through `requireMapWorkspace`. Writes leave that to `changeMap`,
 * which hands the workspace and the time of the change to the callback.
 */
export function createMapPlans(
  { db, statements, assertCaseMutable }: CaseUnit,
  { requireMapWorkspace }: Pick<MapWorkspaces, 'requireMapWorkspace'>,
  changeMap: ChangeMap,
): MapPlans {
  const lastGiven = createLastGivenNumber(db);

  // The statement sorts by plan and revision number, an order on which `findLast` in the
  // publication depends. Showing, publishing and activating all read through here, so a broken
  // history stops them.
  function revisionsOf({ id, caseId }: MapWorkspace): MapPlanRevision[] {
    const revisions = statements.stmtListMapWorkspacePlanRevisions.all(caseId, id).map(mapMapPlanRevisionRow);
    assertUnbrokenPlans(
      revisions,
      'Building plan revision history is not valid for this Incident Map workspace',
    );
    return revisions;
  }

  // A workspace without a state row counts as one with no active plan and with its view off.
  function stateOf(workspace: MapWorkspace): MapPlanState {
    const state = statements.stmtGetMapWorkspaceState.get(workspace.caseId, workspace.id);
    const planRevisions = revisionsOf(workspace);
    const activeId = state?.active_plan_revision_id;
    const activePlan = planRevisions.find(({ id }) => id === activeId) ?? null;
    // Returning null here would make a wrong reference look like a workspace without a plan.
    if (activeId && !activePlan) {
      throw new Error('Active building plan revision does not belong to this Incident Map workspace');
    }
    const planViewEnabled = state?.plan_view_enabled === 1;
    // A plan may be active while its view is off, but not the other way round.
    if (planViewEnabled && !activePlan) {
      throw new Error('Building plan view is enabled without an active revision');
    }
    return { workspaceId: workspace.id, activePlan, planRevisions, planViewEnabled };
  }

  // With revisions r1 and r2, of which r2 is active, the text is ["r2",["r1","r2"]]. Activating r1
  // changes its first entry and publishing r3 changes both, while switching the view changes
  // neither.
  function contextOf(workspace: MapWorkspace): MapPlanContext {
    const { activePlan, planRevisions } = stateOf(workspace);
    return {
      workspaceId: workspace.id,
      latestArtifactId:
        statements.stmtGetLatestMapWorkspaceArtifactId.get(workspace.caseId, workspace.id) ?? null,
      planRevisionState: JSON.stringify([activePlan?.id ?? null, planRevisions.map(({ id }) => id)]),
    };
  }

  // Both a new snapshot and a changed set or choice of revisions end in the same conflict error.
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

  // Rows whose flag is null are not found, because in SQL null = 0 isn't true.
  const listUnplaced = db.prepare<[workspaceId: string], MapItemRow>(
    'SELECT * FROM case_map_items WHERE workspace_id = ? AND drawn_on_map = 0',
  );
  // Sets the flag alone; the item's `updated_at` stays as it was.
  const place = db.prepare<[id: number]>('UPDATE case_map_items SET drawn_on_map = 1 WHERE id = ?');

  /**
   * What was drawn on the plan before it was aligned is on the map from now on. Returns how many items that are, for the
   * audit row.
   */
  function show(workspace: MapWorkspace, revisionId: string | null, enabled: boolean, now: string) {
    const { id, caseId } = workspace;
    // Has to come before `stateOf` below, which reads this row back: the items are matched against
    // the new plan, not the one shown until now.
    statements.stmtSetMapPlanWorkspaceState.run({
      workspace_id: id,
      case_id: caseId,
      active_plan_revision_id: revisionId,
      plan_view_enabled: enabled ? 1 : 0,
      updated_at: now,
    });
    const placed = findItemsOnAlignedPlan(listUnplaced.all(id), stateOf(workspace));
    for (const item of placed) place.run(item.id);
    // An empty object adds no key when it is spread into the audit data, so the count appears only
    // if it is at least 1.
    return placed.length ? { itemsPlacedOnMap: placed.length } : {};
  }

  return {
    listMapPlanRevisions: (caseId, workspaceId) => revisionsOf(requireMapWorkspace(caseId, workspaceId)),

    // Checks neither archive nor lock, so the plan state of such a map can still be read.
    getMapPlanState: (caseId, workspaceId) => stateOf(requireMapWorkspace(caseId, workspaceId)),

    // Refuses an archived case or a locked workspace before the caller has prepared anything.
    getMapPlanContext(caseId, workspaceId) {
      assertCaseMutable(caseId);
      const workspace = requireMapWorkspace(caseId, workspaceId);
      assertUnlocked(workspace);
      return contextOf(workspace);
    },

    assertMapPlanContext,

    publishMapPlanRevision: (caseId, { workspaceId, planId, placement, source, actor }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        // Undefined for a new plan, whose first revision then has no predecessor.
        const latest = revisionsOf(workspace).findLast((revision) => revision.planId === planId);
        // If the stored revisions end at 3 but 5 was the last number given, the new one gets 6,
        // while its predecessor is still revision 3.
        const lastNumber = Math.max(
          latest?.revisionNumber ?? 0,
          lastGiven(caseId, `revision of plan ${planId}`),
        );
        // The same object is inserted and mapped to the result, so the row needn't be read again.
        const row: MapPlanRevisionRow = {
          id: randomUUID(),
          plan_id: planId,
          case_id: caseId,
          workspace_id: workspace.id,
          revision_number: lastNumber + 1,
          predecessor_id: latest?.id ?? null,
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
          aligned_on_map: flagToStore(placement.alignedOnMap),
          actor,
          created_at: now,
        };
        // The revision must be stored before `show` runs, because `stateOf` throws for an active
        // id that it can't find among the revisions.
        statements.stmtInsertMapWorkspacePlanRevision.run(row);
        const placed = show(workspace, row.id, true, now);
        return {
          result: mapMapPlanRevisionRow(row),
          message: `Building plan revision published: ${row.name} ${revisionLabel(row.revision_number)}`,
          meta: {
            workspaceId: workspace.id,
            workspaceName: workspace.name,
            planId,
            revisionId: row.id,
            revisionNumber: row.revision_number,
            predecessorId: row.predecessor_id,
            sourceSha256: row.source_sha256,
            sourceSizeBytes: row.source_size_bytes,
            viewMode: row.view_mode,
            ...placed,
          },
        };
      }),

    // Activating an older revision copies nothing. The next publication still follows the plan's
    // latest revision, not the active one.
    activateMapPlanRevision: (caseId, revisionId, { workspaceId, actor }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        // Searching the workspace's own revisions keeps out an id that belongs to another
        // workspace.
        const revision = revisionsOf(workspace).find(({ id }) => id === revisionId);
        if (!revision) throw new Error('Building plan revision was not found in this Incident Map workspace');
        const { id, planId, name, revisionNumber } = revision;
        const placed = show(workspace, id, true, now);
        return {
          result: stateOf(workspace),
          message: `Building plan revision activated: ${name} ${revisionLabel(revisionNumber)}`,
          meta: {
            workspaceId: workspace.id,
            planId,
            revisionId: id,
            revisionNumber,
            enabled: true,
            ...placed,
          },
        };
      }),

    deactivateMapPlan: (caseId, { workspaceId, actor }) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        // Read before the write, since the audit data names the revision that `show` is about to
        // clear.
        const before = stateOf(workspace);
        // With nothing to deactivate, no state is written and the result carries no message.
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
        // The statement writes plan and view together, so the active id is passed along; with
        // null, switching the view off would drop the plan too.
        const revisionId = stateOf(workspace).activePlan?.id ?? null;
        // Switching off without a plan is allowed, as it leaves a consistent state.
        if (enabled && !revisionId) {
          throw new Error('An active building plan is required before enabling its view');
        }
        const placed = show(workspace, revisionId, enabled, now);
        return {
          result: stateOf(workspace),
          message: `Building plan view ${enabled ? 'enabled' : 'disabled'}`,
          meta: { workspaceId: workspace.id, revisionId, enabled, ...placed },
        };
      }),
  };
}
