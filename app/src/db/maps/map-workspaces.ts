/*
 * Keeps the map workspaces of a case and carries out changes to them. Creating, renaming and
 * removing go through one wrapper that opens a transaction, checks that the case may change, does
 * the work and then writes an audit entry. Changes of what a workspace shows take another path,
 * `createMapChange`, which finds the workspace, hands over to `changeCase` and requires it to be
 * unlocked. Both paths share the statements and transaction of the `CaseUnit`.
 * `insertMapWorkspace` opens no transaction itself, so its caller has to run it inside one.
 */
import { randomUUID } from 'node:crypto';
import type { MapWorkspace } from '../../shared/cases/map-records.ts';
import { caseNotFound, QelError } from '../../shared/errors.ts';
import { readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseChange, CaseUnit, Unchanged } from '../unit-of-work.ts';
import type { MapWorkspaceRow } from './map-statements.ts';

export interface MapWorkspaces {
  /** In their order, each with its lock. */
  listMapWorkspaces(caseId: number): MapWorkspace[];
  /** The case's workspace with this id; without an id its first one. */
  requireMapWorkspace(caseId: number, workspaceId?: string | null): MapWorkspace;
  /**
   * `name` may be of any type: `readName` turns it into text, cuts it to the maximum length and
   * throws if nothing is left.
   */
  createMapWorkspace(caseId: number, given: { readonly name: unknown; readonly actor: string }): MapWorkspace;
  renameMapWorkspace(
    caseId: number,
    workspaceId: string,
    /** With another `expectedName` than the stored one, another user has renamed it since: throws. */
    given: { readonly name: unknown; readonly actor: string; readonly expectedName?: unknown },
  ): MapWorkspace;
  /**
   * Removes a workspace that was never locked and never had a building plan, with its items. `assertSeen` throws if they
   * aren't those that its user has seen.
   */
  removeMapWorkspace(
    caseId: number,
    workspaceId: string,
    given: { readonly actor: string; readonly assertSeen?: () => void },
  ): MapWorkspaceRemoval;
}

export interface MapWorkspaceRemoval {
  readonly removedWorkspaceId: string;
  /**
   * Counted before the delete; 0 if the count query returns no row.
   */
  readonly removedItemCount: number;
  /** The one to show next. */
  readonly workspace: MapWorkspace;
}

/**
 * In UTF-16 units, as `slice` counts. A longer name is cut, not refused.
 */
const MAX_NAME_LENGTH = 120;

export function createMapWorkspaces(unit: CaseUnit): MapWorkspaces {
  const { statements, runImmediateTransaction, assertCaseMutable, addLog } = unit;

  // The callers rely on the order that the statement gives: the first row is the default
  // workspace, the last one sets the next sort order, and neighbours replace a removed one. An
  // empty stored name comes out as "Incident Map", and it is this text, not the stored one, that a
  // rename compares and logs.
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

  function requireMapWorkspace(caseId: number, workspaceId?: string | null): MapWorkspace {
    // A missing, null or blank id ends up falsy here, and then `find` accepts the first row. With
    // a case that has no workspace, both ways end in the same error.
    const wanted = workspaceId?.trim();
    const found = workspacesOf(caseId).find(({ id }) => !wanted || id === wanted);
    if (!found) throw notOfThisCase();
    return found;
  }

  /** Unlike changes of a map's content, these leave the case's own `updated_at` as it is. */
  function change<Result>(caseId: number, actor: string, work: (now: string) => CaseChange<Result>): Result {
    // The check of the case, the reads in `work`, its writes and the audit entry share one
    // transaction. So a sort order or a count of workspaces that `work` has read still holds when
    // it writes.
    return runImmediateTransaction(() => {
      assertCaseMutable(caseId);
      const { result, message, meta } = work(isoNow());
      // Comes after `work`, which supplies the message and the metadata. If `work` throws, no
      // entry is written.
      addLog({ level: 'Audit', category: 'Maps', caseId, actor, message, meta });
      return result;
    });
  }

  return {
    listMapWorkspaces(caseId) {
      // Without this check, an unknown case would look like one that has no workspaces.
      if (!statements.stmtGetCaseLifecycle.get(caseId)) throw caseNotFound();
      return workspacesOf(caseId);
    },

    requireMapWorkspace,

    createMapWorkspace: (caseId, { name: given, actor }) =>
      change(caseId, actor, (now) => {
        const name = readName(given);
        // One above the last, so gaps stay: after 1, 2 and 4 comes 5. The first workspace of a
        // case gets 1.
        const last = workspacesOf(caseId).at(-1)?.sortOrder ?? 0;
        const id = insertMapWorkspace(unit, {
          case_id: caseId,
          name,
          sort_order: last + 1,
          created_by: actor,
          created_at: now,
        });
        return {
          result: requireMapWorkspace(caseId, id),
          message: `Incident Map workspace created: ${name}`,
          meta: { workspaceId: id, workspaceName: name },
        };
      }),

    renameMapWorkspace: (caseId, workspaceId, { name: given, actor, expectedName }) =>
      change(caseId, actor, (now) => {
        const workspace = requireMapWorkspace(caseId, workspaceId);
        assertUnlocked(workspace);
        // Without an `expectedName` the rename goes ahead unchecked. The predicate matches audit
        // entries of renames of this workspace; the entry of its creation has the same
        // `workspaceId` but no `previousName`.
        if (expectedName !== undefined && expectedName !== workspace.name) {
          throw unit.changedMeanwhile(
            caseId,
            `The map's name is now “${workspace.name}”`,
            ({ meta }) => meta.workspaceId === workspace.id && 'previousName' in meta,
          );
        }
        const name = readName(given);
        statements.stmtRenameMapWorkspace.run(name, now, workspace.id, caseId);
        // Read again to return the stored name and time. `workspace` still holds the old name,
        // which the message and `previousName` need.
        return {
          result: requireMapWorkspace(caseId, workspace.id),
          message: `Incident Map workspace renamed: ${workspace.name} to ${name}`,
          meta: { workspaceId: workspace.id, previousName: workspace.name, workspaceName: name },
        };
      }),

    removeMapWorkspace: (caseId, workspaceId, { actor, assertSeen }) =>
      change(caseId, actor, () => {
        const workspaces = workspacesOf(caseId);
        // A blank id finds nothing here, whereas `requireMapWorkspace` would fall back to the
        // first workspace, which must not happen in a removal. If nothing is found, `place` is -1
        // and `workspaces[-1]` is undefined.
        const place = workspaces.findIndex(({ id }) => id === workspaceId.trim());
        const workspace = workspaces[place];
        if (!workspace) throw notOfThisCase();
        // The one before it, or for the first one the second. Of A, B and C, removing C shows B,
        // and removing A shows B too. If A is the only one, both lookups are undefined and the
        // removal is refused.
        const next = workspaces[place - 1] ?? workspaces[1];
        if (!next) {
          throw new QelError(
            'QEL_MAP_WORKSPACE_LAST',
            'A case must retain at least one Incident Map workspace.',
          );
        }
        if (workspace.locked) {
          throw new QelError(
            'QEL_MAP_WORKSPACE_LOCKED',
            'Unlock this Incident Map workspace before deleting it.',
          );
        }
        const counts = statements.stmtGetMapWorkspaceRemovalCounts.get({
          case_id: caseId,
          workspace_id: workspace.id,
        });
        // A single map artifact or plan revision is enough to refuse. Items alone don't prevent
        // the removal; they are only counted.
        if (counts?.artifact_count || counts?.plan_revision_count) {
          throw new QelError(
            'QEL_MAP_WORKSPACE_HISTORY_RETAINED',
            'This workspace has retained map or building-plan history and cannot be deleted outside case purge.',
          );
        }
        // Called last before the delete and in the same transaction, so the items that it compares
        // are those that go.
        assertSeen?.();
        statements.stmtDeleteMapWorkspace.run(workspace.id, caseId);
        const removedItemCount = counts?.item_count ?? 0;
        return {
          result: { removedWorkspaceId: workspace.id, removedItemCount, workspace: next },
          message: `Draft Incident Map workspace deleted: ${workspace.name}`,
          meta: { workspaceId: workspace.id, workspaceName: workspace.name, removedItemCount },
        };
      }),
  };
}

/** Adds a workspace and its state. Returns the id. */
export function insertMapWorkspace(
  { statements }: Pick<CaseUnit, 'statements'>,
  given: Omit<MapWorkspaceRow, 'id' | 'updated_at'>,
): string {
  const id = `mapws-${randomUUID()}`;
  statements.stmtInsertMapWorkspace.run({ ...given, id, updated_at: given.created_at });
  // Each workspace gets its state row at once, with no plan chosen and the plan view off.
  statements.stmtSetMapPlanWorkspaceState.run({
    workspace_id: id,
    case_id: given.case_id,
    active_plan_revision_id: null,
    plan_view_enabled: 0,
    updated_at: given.created_at,
  });
  return id;
}

/** Runs one change of what a workspace shows. `work` gets the workspace, which is unlocked. */
export type ChangeMap = <Result>(
  caseId: number,
  workspaceId: string | null | undefined,
  actor: string,
  work: (workspace: MapWorkspace, now: string) => CaseChange<Result> | Unchanged<Result>,
) => Result;

/**
 * Takes what it depends on first and returns the function that runs the changes.
 */
export const createMapChange =
  (
    { runImmediateTransaction, changeCase }: CaseUnit,
    { requireMapWorkspace }: Pick<MapWorkspaces, 'requireMapWorkspace'>,
  ): ChangeMap =>
  (caseId, workspaceId, actor, work) =>
    runImmediateTransaction(() => {
      const workspace = requireMapWorkspace(caseId, workspaceId);
      return changeCase(caseId, actor, { category: 'Maps' }, (now) => {
        // Checked inside the callback, so a locked map is reported only once `changeCase` has got
        // as far as calling it.
        assertUnlocked(workspace);
        return work(workspace, now);
      });
    });

/**
 * Serves renames and changes of map content. A removal checks the lock itself and throws another
 * code, `QEL_MAP_WORKSPACE_LOCKED`.
 */
export function assertUnlocked({ locked }: MapWorkspace): void {
  if (!locked) return;
  throw new QelError('QEL_INCIDENT_MAP_LOCKED', 'Unlock the Incident Map before changing map items.');
}

const notOfThisCase = () =>
  new QelError('QEL_MAP_WORKSPACE_NOT_FOUND', 'Incident Map workspace does not belong to this case');

function readName(value: unknown): string {
  const name = readText(value).slice(0, MAX_NAME_LENGTH);
  if (!name) throw new Error('Incident Map workspace name is required');
  return name;
}
