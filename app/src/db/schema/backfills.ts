/*
 * Fills in what existing rows lack for the current tables. Each step first looks for such rows and
 * hands back a function that makes the change, so a database with nothing to do is only read. The
 * order of `BACKFILLS` matters: cases get a default workspace before map rows are assigned to one,
 * and locks without a snapshot are cleared before map state is copied to the workspaces.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isoNow } from '../../shared/values/time.ts';
import { FORENSIC_TRIGGER_DEFINITIONS } from '../forensic-integrity-triggers.ts';
import { fillLogValues } from '../recon/log-values.ts';

/** Inspects the database and returns the work to do, or undefined if there is none. */
export type Step = (db: Database) => (() => void) | undefined;

/** Changes the rows that meet the condition. */
const fill =
  (table: string, condition: string, change: string): Step =>
  (db) => {
    if (!db.prepare(`SELECT 1 FROM ${table} WHERE ${condition} LIMIT 1`).get()) return;
    // The condition is evaluated again here. The change has to make it false for the rows it
    // touches, or the next inspection finds the same work.
    return () => db.exec(`UPDATE ${table} SET ${change} WHERE ${condition}`);
  };

/** Inserts what the query finds missing. */
const add =
  (insert: string, missing: string, onConflict = ''): Step =>
  (db) => {
    if (!db.prepare(`${missing} LIMIT 1`).get()) return;
    // A query combined with `onConflict` needs a WHERE, or SQLite reads ON as part of a join. For
    // package versions 2 and 5 without a sequence, both rows pass, and the conflict clause leaves
    // max(2, 5) = 5. Once the sequence is 5, neither passes and the step has no work.
    return () => db.exec(`${insert} ${missing} ${onConflict}`);
  };

const WITHOUT_WORKSPACE = "(workspace_id IS NULL OR workspace_id = '')";
/**
 * Gives NULL if the case has no workspace, which is why `addDefaultWorkspaces` must run first. The
 * id settles equal sort orders.
 */
const takeFirstWorkspace = (table: string): string => `workspace_id = (
  SELECT id FROM case_map_workspaces AS workspaces WHERE workspaces.case_id = ${table}.case_id
  ORDER BY sort_order, id LIMIT 1)`;

/** Backfills for rows of earlier versions, in dependency order. */
export const BACKFILLS: readonly Step[] = [
  fill('evidence', "path IS NULL AND item_type = 'file'", "item_type = 'physical'"),

  fill(
    'cases',
    "closed_at IS NULL AND lower(status) = 'closed' AND updated_at IS NOT NULL",
    'closed_at = updated_at',
  ),

  // Raises each sequence to the case's highest package version. Old tables may hold packages of deleted cases.
  add(
    'INSERT INTO package_version_sequences (case_id, last_version)',
    `SELECT case_id, version FROM packages LEFT JOIN package_version_sequences USING (case_id)
     WHERE version > coalesce(last_version, version - 1) AND case_id IN (SELECT id FROM cases)`,
    'ON CONFLICT (case_id) DO UPDATE SET last_version = max(last_version, excluded.last_version)',
  ),

  addDefaultWorkspaces,
  fill('case_map_items', WITHOUT_WORKSPACE, takeFirstWorkspace('case_map_items')),
  besideGuards(fill('case_map_artifacts', WITHOUT_WORKSPACE, takeFirstWorkspace('case_map_artifacts'))),
  besideGuards(
    fill('case_map_plan_revisions', WITHOUT_WORKSPACE, takeFirstWorkspace('case_map_plan_revisions')),
  ),

  clearLegacyLocks,

  // Copies a case's map state to its first workspace. A state that violates a constraint is skipped.
  add(
    `INSERT OR IGNORE INTO case_map_workspace_state (
       workspace_id, case_id, is_locked, locked_lat, locked_lng, locked_zoom, locked_width, locked_height,
       heatmap_enabled, heatmap_radius, heatmap_blur, heatmap_opacity, heatmap_gradient_json,
       current_artifact_id, active_plan_revision_id, plan_view_enabled, updated_at)`,
    `SELECT
       workspaces.id, legacy.case_id, is_locked, locked_lat, locked_lng, locked_zoom, locked_width, locked_height,
       coalesce(heatmap_enabled, 0), heatmap_radius, heatmap_blur, heatmap_opacity, heatmap_gradient_json,
       current_artifact_id, active_plan_revision_id, plan_view_enabled, legacy.updated_at
     FROM case_map_state AS legacy
     CROSS JOIN case_map_workspaces AS workspaces ON workspaces.case_id = legacy.case_id AND sort_order = 1
     WHERE workspaces.id NOT IN (SELECT workspace_id FROM case_map_workspace_state)`,
  ),

  add(
    'INSERT INTO case_map_workspace_state (workspace_id, case_id, updated_at)',
    `SELECT id, case_id, updated_at FROM case_map_workspaces
     WHERE id IN (SELECT id FROM case_map_workspaces EXCEPT SELECT workspace_id FROM case_map_workspace_state)`,
  ),

  fillLogValues,
];

interface CaseWithoutWorkspace {
  readonly id: number;
  readonly investigator: string | null;
  readonly opened_at: string | null;
  readonly updated_at: string | null;
}

/**
 * The new workspace gets `sort_order` 1, which the later copy of the map state joins on.
 */
function addDefaultWorkspaces(db: Database) {
  const cases = db
    .prepare<[], CaseWithoutWorkspace>(`
      SELECT id, investigator, opened_at, updated_at FROM cases
      WHERE id NOT IN (SELECT case_id FROM case_map_workspaces)`)
    .all();
  if (!cases.length) return;
  return () => {
    const insert = db.prepare(`
      INSERT INTO case_map_workspaces (id, case_id, name, sort_order, created_by, created_at, updated_at)
      VALUES (?, ?, 'Incident Map 1', 1, ?, ?, ?)`);
    for (const { id, investigator, opened_at, updated_at } of cases) {
      // `||` passes over empty strings as well as NULL. With `opened_at` empty and `updated_at`
      // set, both timestamps of the workspace become `updated_at`.
      const createdAt = opened_at || updated_at || isoNow();
      insert.run(`mapws-${randomUUID()}`, id, investigator || 'System', createdAt, updated_at || createdAt);
    }
  };
}

/** Drops the triggers that protect retained map records while the step runs. */
function besideGuards(step: Step): Step {
  const guards = FORENSIC_TRIGGER_DEFINITIONS.filter(({ name }) =>
    /^qel_map_(artifacts|plan_revisions)_append_only_update$/.test(name),
  );
  return (db) => {
    const work = step(db);
    if (!work) return;
    return () => {
      const isPresent = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = ?");
      // Collected before anything is dropped, so that exactly the triggers found here are created
      // again, and a database without them gains none.
      const present = guards.filter(({ name }) => isPresent.get(name));
      for (const { name } of present) db.exec(`DROP TRIGGER ${name}`);
      work(); // A failure rolls back the whole stage, including the dropped triggers.
      for (const { sql } of present) db.exec(sql);
    };
  };
}

/** A lock from before snapshots were retained proves nothing, and the integrity rules refuse to keep it. */
export function clearLegacyLocks(db: Database) {
  // Runs before the state is copied to the workspaces, so the copy takes over the cleared flag.
  const locked = db
    .prepare<[], number>(
      'SELECT case_id FROM case_map_state WHERE is_locked = 1 AND current_artifact_id IS NULL',
    )
    .pluck()
    .all();
  if (!locked.length) return;
  return () => {
    // Clears only the flag; the locked position, zoom and size stay in the row. Each unlock gets
    // an audit entry with the same time.
    const unlock = db.prepare('UPDATE case_map_state SET is_locked = 0, updated_at = ? WHERE case_id = ?');
    const record = db.prepare(`
      INSERT INTO logs (ts, level, category, case_id, actor, message, meta_json)
      VALUES (?, 'Audit', 'Maps', ?, 'System',
        'Legacy Incident Map lock cleared because it did not contain a retained snapshot artifact.',
        '{"reason":"legacy_lock_without_retained_snapshot"}')`);
    for (const caseId of locked) {
      const now = isoNow();
      unlock.run(now, caseId);
      record.run(now, caseId);
    }
  };
}
