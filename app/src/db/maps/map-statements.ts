/*
 * Describes the rows of the map tables and prepares the statements that read and write them on one
 * database connection. Rows hold values as stored: flags as 0 or 1, scenes and gradients as JSON
 * text. Lock, plan and heat map of a workspace share one state row, and the statements for lock
 * and plan each write only their own columns and the time, so neither undoes the other. Whether a
 * change is allowed is for the callers to check, as no write here looks at the lock.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writesTo } from '../table-writes.ts';

/**
 * The lock isn't a column of this table. The listing joins it in from the state row and takes 0
 * where there is none.
 */
export interface MapWorkspaceRow {
  readonly id: string;
  readonly case_id: number;
  readonly name: string;
  /**
   * Decides the order of the listing, with the id breaking ties, and thereby which workspace is
   * the default. Removals leave gaps, so it is no index.
   */
  readonly sort_order: number;
  readonly created_by: string;
  readonly created_at: string;
  /**
   * Renaming writes it. Changes of lock or plan write that of the state row instead.
   */
  readonly updated_at: string;
}

/**
 * Items of every type share this shape, so code that reads a nullable column has to expect null.
 */
export interface MapItemRow {
  readonly id: number;
  readonly case_id: number;
  /**
   * The statements below compare it with =, so a row with null here is neither listed, updated nor
   * deleted by them.
   */
  readonly workspace_id: string | null;
  readonly item_type: string;
  readonly label: string | null;
  readonly icon_key: string | null;
  readonly icon_size: string;
  readonly note: string | null;
  readonly color: string | null;
  readonly lat: number | null;
  readonly lng: number | null;
  readonly lat2: number | null;
  readonly lng2: number | null;
  readonly radius_m: number | null;
  readonly place_id: number | null;
  readonly category: string | null;
  readonly weight: number | null;
  readonly source_ref: string | null;
  readonly path_points_json: string | null;
  readonly fov_angle_deg: number | null;
  /** The path item along which a pin moves. */
  readonly motion_path_id: number | null;
  /**
   * Cleared together with the path and the delay when the path is deleted, so that no pin keeps a
   * speed without a path.
   */
  readonly motion_speed: string | null;
  readonly motion_delay_ms: number | null;
  readonly linked_entity_type: string | null;
  readonly linked_entity_id: string | null;
  readonly linked_entity_label: string | null;
  /**
   * 0 marks an item that was drawn on a plan not yet aligned. Showing an aligned plan can turn it
   * to 1; a row with null is left out of that search.
   */
  readonly drawn_on_map: 0 | 1 | null;
  readonly created_by: string | null;
  readonly created_at: string | null;
  /**
   * One of the columns that a change of an item writes, unlike `created_at`, which is given on
   * insertion only.
   */
  readonly updated_at: string | null;
}

/**
 * One row for each workspace: both upserts below rely on `workspace_id` being unique. Readers must
 * cope with a missing row and take it as unlocked.
 */
export interface MapWorkspaceStateRow {
  readonly workspace_id: string;
  readonly case_id: number;
  /**
   * Written together with `current_artifact_id`: locking sets both, unlocking sets this to 0 and
   * the other to null.
   */
  readonly is_locked: 0 | 1;
  /**
   * The five view columns keep their values after unlocking, so a value here doesn't mean that the
   * map is locked. Only `is_locked` tells.
   */
  readonly locked_lat: number | null;
  readonly locked_lng: number | null;
  readonly locked_zoom: number | null;
  readonly locked_width: number | null;
  readonly locked_height: number | null;
  /**
   * Neither upsert names the heat map columns. An existing row keeps them, and a new one gets the
   * defaults of the table.
   */
  readonly heatmap_enabled: 0 | 1;
  readonly heatmap_radius: number | null;
  readonly heatmap_blur: number | null;
  readonly heatmap_opacity: number | null;
  /**
   * A JSON list, which `getMapState` reads through `readJsonList`.
   */
  readonly heatmap_gradient_json: string | null;
  /**
   * Null once the map is unlocked, although the snapshot itself stays in its table. The latest one
   * is found by its lock sequence instead.
   */
  readonly current_artifact_id: string | null;
  /**
   * Has to name a revision of the same workspace, or reading the plan state throws.
   */
  readonly active_plan_revision_id: string | null;
  /**
   * 1 is valid only along with an active revision; reading the plan state throws otherwise.
   */
  readonly plan_view_enabled: 0 | 1;
  /**
   * Shared by locking, unlocking and plan changes, so it tells when the row changed but not what
   * changed.
   */
  readonly updated_at: string | null;
}

/** The retained snapshot of a locked map. */
export interface MapArtifactRow {
  readonly id: string;
  readonly case_id: number;
  readonly workspace_id: string | null;
  /** Counts locks across the whole case, whereas the predecessor belongs to the same workspace. */
  readonly lock_sequence: number;
  /**
   * If workspaces A, B and A again are locked in turn, their sequences are 1, 2 and 3, and the
   * third snapshot names the first as its predecessor. Gaps in the sequence of one workspace are
   * therefore normal.
   */
  readonly predecessor_id: string | null;
  /**
   * Can be text that isn't valid JSON. The dataset query tests it with json_valid first, because
   * json_extract raises an error for malformed text and would make the map state unreadable.
   */
  readonly scene_json: string;
  /**
   * The row holds only path, hash and size of the picture, not its bytes.
   */
  readonly png_relative_path: string;
  readonly png_sha256: string;
  readonly png_size_bytes: number;
  readonly actor: string;
  readonly created_at: string;
}

/**
 * There are statements to insert and to list these rows but none to update them: a new placement
 * of a plan becomes a new row.
 */
export interface MapPlanRevisionRow {
  readonly id: string;
  /**
   * Shared by the revisions of one plan, whereas `id` is new for each of them.
   */
  readonly plan_id: string;
  readonly case_id: number;
  readonly workspace_id: string | null;
  /**
   * Counts within one plan, from 1. It is stored as a number, so revision 10 sorts after 9.
   */
  readonly revision_number: number;
  /**
   * The revision of the same plan that was the latest at publication, or null for the first one.
   */
  readonly predecessor_id: string | null;
  readonly name: string;
  /**
   * The source columns are repeated in each revision, so that one can be read without its
   * predecessors.
   */
  readonly source_original_name: string;
  readonly source_relative_path: string;
  readonly source_sha256: string;
  readonly source_size_bytes: number;
  readonly source_mime: string;
  readonly source_width_px: number;
  readonly source_height_px: number;
  readonly center_lat: number;
  readonly center_lng: number;
  readonly edge_lat: number;
  readonly edge_lng: number;
  readonly opacity: number;
  readonly min_zoom: number;
  readonly max_zoom: number;
  readonly view_mode: string;
  readonly aligned_on_map: 0 | 1 | null;
  readonly actor: string;
  readonly created_at: string;
}

/** What a change of an item can write. */
const ITEM_COLUMNS = [
  'item_type',
  'label',
  'icon_key',
  'icon_size',
  'note',
  'color',
  'lat',
  'lng',
  'lat2',
  'lng2',
  'radius_m',
  'place_id',
  'category',
  'weight',
  'source_ref',
  'path_points_json',
  'fov_angle_deg',
  'motion_path_id',
  'motion_speed',
  'motion_delay_ms',
  'linked_entity_type',
  'linked_entity_id',
  'linked_entity_label',
  'drawn_on_map',
  'updated_at',
] as const;

/**
 * Follows the list above, as do insertion and update: a column added there reaches all three. Case
 * and workspace are missing on purpose of the update, which finds its row by them and can't move
 * an item elsewhere.
 */
export type MapItemColumns = Pick<MapItemRow, (typeof ITEM_COLUMNS)[number]>;

/**
 * Preparing compiles the SQL against the schema, so the tables and columns must exist before this
 * is called. The groups are merged by name, which is why a statement's name has to be unique
 * across all four.
 */
export function prepareMapStatements(db: Database) {
  return {
    ...prepareWorkspaceStatements(db),
    ...prepareItemStatements(db),
    ...prepareSnapshotStatements(db),
    ...preparePlanStatements(db),
  };
}

/**
 * In both upserts `excluded` stands for the row that the insertion tried to write. Locking a
 * workspace without a state row creates one, with the plan columns at their defaults; otherwise
 * only the columns listed after DO UPDATE change. Renaming and deleting also match the case, so
 * the id of a workspace in another case affects no row instead of raising an error.
 */
function prepareWorkspaceStatements(db: Database) {
  return {
    /** The first one is the default where no workspace is named. */
    stmtListMapWorkspaces: db.prepare<[case_id: number], MapWorkspaceRow & { readonly is_locked: 0 | 1 }>(`
      SELECT workspace.*, coalesce(state.is_locked, 0) AS is_locked
      FROM case_map_workspaces workspace
      LEFT JOIN case_map_workspace_state state ON state.workspace_id = workspace.id
      WHERE workspace.case_id = ? ORDER BY workspace.sort_order, workspace.id`),
    stmtInsertMapWorkspace: writesTo<MapWorkspaceRow>(db, 'case_map_workspaces').insert([
      'id',
      'case_id',
      'name',
      'sort_order',
      'created_by',
      'created_at',
      'updated_at',
    ]),
    stmtRenameMapWorkspace: db.prepare<[name: string, updated_at: string, id: string, case_id: number]>(
      'UPDATE case_map_workspaces SET name = ?, updated_at = ? WHERE id = ? AND case_id = ?',
    ),
    stmtGetMapWorkspaceRemovalCounts: db.prepare<
      [{ readonly case_id: number; readonly workspace_id: string }],
      { readonly item_count: number; readonly artifact_count: number; readonly plan_revision_count: number }
    >(`
      SELECT
        (SELECT count(*) FROM case_map_items
          WHERE case_id = :case_id AND workspace_id = :workspace_id) AS item_count,
        (SELECT count(*) FROM case_map_artifacts
          WHERE case_id = :case_id AND workspace_id = :workspace_id) AS artifact_count,
        (SELECT count(*) FROM case_map_plan_revisions
          WHERE case_id = :case_id AND workspace_id = :workspace_id) AS plan_revision_count`),
    stmtDeleteMapWorkspace: db.prepare<[id: string, case_id: number]>(
      'DELETE FROM case_map_workspaces WHERE id = ? AND case_id = ?',
    ),

    stmtGetMapWorkspaceState: db.prepare<[case_id: number, workspace_id: string], MapWorkspaceStateRow>(
      'SELECT * FROM case_map_workspace_state WHERE case_id = ? AND workspace_id = ?',
    ),
    /** Leaves plan and heat map as they are. */
    stmtLockMapWorkspace: db.prepare<
      [Omit<MapWorkspaceStateRow, 'is_locked' | `heatmap_${string}` | `${string}plan_${string}`>]
    >(`
      INSERT INTO case_map_workspace_state (
        workspace_id, case_id, is_locked, locked_lat, locked_lng, locked_zoom, locked_width, locked_height,
        current_artifact_id, updated_at)
      VALUES (
        :workspace_id, :case_id, 1, :locked_lat, :locked_lng, :locked_zoom, :locked_width, :locked_height,
        :current_artifact_id, :updated_at)
      ON CONFLICT (workspace_id) DO UPDATE SET
        is_locked = excluded.is_locked,
        locked_lat = excluded.locked_lat,
        locked_lng = excluded.locked_lng,
        locked_zoom = excluded.locked_zoom,
        locked_width = excluded.locked_width,
        locked_height = excluded.locked_height,
        current_artifact_id = excluded.current_artifact_id,
        updated_at = excluded.updated_at`),
    /** Keeps the view, from which the next lock may start. */
    stmtUnlockMapWorkspace: db.prepare<[updated_at: string, workspace_id: string]>(`
      UPDATE case_map_workspace_state SET is_locked = 0, current_artifact_id = NULL, updated_at = ?
      WHERE workspace_id = ?`),
    stmtSetMapPlanWorkspaceState: db.prepare<
      [
        Pick<
          MapWorkspaceStateRow,
          'workspace_id' | 'case_id' | 'active_plan_revision_id' | 'plan_view_enabled' | 'updated_at'
        >,
      ]
    >(`
      INSERT INTO case_map_workspace_state
        (workspace_id, case_id, active_plan_revision_id, plan_view_enabled, updated_at)
      VALUES (:workspace_id, :case_id, :active_plan_revision_id, :plan_view_enabled, :updated_at)
      ON CONFLICT (workspace_id) DO UPDATE SET
        active_plan_revision_id = excluded.active_plan_revision_id,
        plan_view_enabled = excluded.plan_view_enabled,
        updated_at = excluded.updated_at`),
  };
}

/**
 * Single items are addressed by id, case and workspace together. An id from another workspace
 * matches nothing, so callers have to look at the row or the number of changes to notice it.
 */
function prepareItemStatements(db: Database) {
  // One writer serves insertion and update, which share the same list of columns.
  const items = writesTo<MapItemRow>(db, 'case_map_items');
  return {
    stmtInsertMapItemWorkspace: items.insert([
      'case_id',
      'workspace_id',
      'created_by',
      'created_at',
      ...ITEM_COLUMNS,
    ]),
    stmtListMapItemsWorkspace: db.prepare<[case_id: number, workspace_id: string], MapItemRow>(
      'SELECT * FROM case_map_items WHERE case_id = ? AND workspace_id = ? ORDER BY id',
    ),
    stmtGetMapItemWorkspace: db.prepare<[id: number, case_id: number, workspace_id: string], MapItemRow>(
      'SELECT * FROM case_map_items WHERE id = ? AND case_id = ? AND workspace_id = ?',
    ),
    stmtUpdateMapItemWorkspace: items.update({ by: ['id', 'case_id', 'workspace_id'], set: ITEM_COLUMNS }),
    stmtDeleteMapItemWorkspace: db.prepare<[id: number, case_id: number, workspace_id: string]>(
      'DELETE FROM case_map_items WHERE id = ? AND case_id = ? AND workspace_id = ?',
    ),
    /** Stops the pins that follow a path, before the path is deleted. */
    stmtClearMapMotionLinksWorkspace: db.prepare<
      [
        {
          readonly case_id: number;
          readonly workspace_id: string;
          /**
           * The path about to be deleted. It selects the pins and is then replaced by null in
           * them.
           */
          readonly motion_path_id: number;
          /**
           * Also stamps the pins, since losing their path changes them too.
           */
          readonly updated_at: string;
        },
      ]
    >(`
      UPDATE case_map_items
      SET motion_path_id = NULL, motion_speed = NULL, motion_delay_ms = NULL, updated_at = :updated_at
      WHERE case_id = :case_id AND workspace_id = :workspace_id AND motion_path_id = :motion_path_id`),
  };
}

/**
 * The latest snapshot is the one with the highest lock sequence, not the latest time. `pluck`
 * returns the bare first column, and undefined if there is no row. The query for the last sequence
 * is an aggregate and has a row in any case, so a case without locks gives null there. A snapshot
 * is fetched by its id alone, without its case.
 */
function prepareSnapshotStatements(db: Database) {
  return {
    stmtGetMapArtifact: db.prepare<[id: string], MapArtifactRow>(
      'SELECT * FROM case_map_artifacts WHERE id = ?',
    ),
    stmtGetLastMapLockSequence: db
      .prepare<[case_id: number], number | null>(
        'SELECT max(lock_sequence) FROM case_map_artifacts WHERE case_id = ?',
      )
      .pluck(),
    /** Only the id: a scene is large. */
    stmtGetLatestMapWorkspaceArtifactId: db
      .prepare<[case_id: number, workspace_id: string], string>(`
        SELECT id FROM case_map_artifacts WHERE case_id = ? AND workspace_id = ?
        ORDER BY lock_sequence DESC LIMIT 1`)
      .pluck(),
    /** Which map data lay under the last lock; null if its scene doesn't tell. */
    stmtGetLatestMapWorkspaceDataset: db
      .prepare<[case_id: number, workspace_id: string], string | null>(`
        SELECT iif(json_valid(scene_json), json_extract(scene_json, '$.source.datasetId'), NULL)
        FROM case_map_artifacts WHERE case_id = ? AND workspace_id = ?
        ORDER BY lock_sequence DESC LIMIT 1`)
      .pluck(),
    stmtListMapWorkspaceArtifacts: db.prepare<[case_id: number, workspace_id: string], MapArtifactRow>(
      'SELECT * FROM case_map_artifacts WHERE case_id = ? AND workspace_id = ? ORDER BY lock_sequence',
    ),
    stmtInsertMapWorkspaceArtifact: writesTo<MapArtifactRow>(db, 'case_map_artifacts').insert([
      'id',
      'case_id',
      'workspace_id',
      'lock_sequence',
      'predecessor_id',
      'scene_json',
      'png_relative_path',
      'png_sha256',
      'png_size_bytes',
      'actor',
      'created_at',
    ]),
  };
}

/**
 * The listing must keep its order, plan by plan with rising numbers, because the code that
 * publishes takes the last match as the latest revision. A column added to the row type has to be
 * added to this insertion as well.
 */
function preparePlanStatements(db: Database) {
  return {
    stmtListMapWorkspacePlanRevisions: db.prepare<
      [case_id: number, workspace_id: string],
      MapPlanRevisionRow
    >(`
      SELECT * FROM case_map_plan_revisions WHERE case_id = ? AND workspace_id = ?
      ORDER BY plan_id, revision_number`),
    stmtInsertMapWorkspacePlanRevision: writesTo<MapPlanRevisionRow>(db, 'case_map_plan_revisions').insert([
      'id',
      'plan_id',
      'case_id',
      'workspace_id',
      'revision_number',
      'predecessor_id',
      'name',
      'source_original_name',
      'source_relative_path',
      'source_sha256',
      'source_size_bytes',
      'source_mime',
      'source_width_px',
      'source_height_px',
      'center_lat',
      'center_lng',
      'edge_lat',
      'edge_lng',
      'opacity',
      'min_zoom',
      'max_zoom',
      'view_mode',
      'aligned_on_map',
      'actor',
      'created_at',
    ]),
  };
}
