import { CASE_NUMBER_KEY } from '../cases/case-number-key.ts';
import { FOLDER_INDEX } from '../custody/rewrite-targets.ts';
import { LIBRARY_INDEX_COLUMNS } from '../evidence/library-terms.ts';
import { EVENTS_WITHOUT_LOG_VALUES } from '../recon/log-values.ts';
import { BACKUP_INDEX } from '../workstream/system-log.ts';

/** The columns of each index. `idx_packages_case_version_unique` is installed separately. */
export const INDEXES = {
  idx_cases_closed_at: 'cases (closed_at)',
  idx_logs_case_ts: 'logs (case_id, ts)',
  idx_logs_case: 'logs (case_id)',
  idx_logs_ts: 'logs (ts)',
  idx_logs_backups: BACKUP_INDEX,
  idx_tasks_case_due: 'tasks (case_id, due_date)',
  idx_findings_case: 'findings (case_id, status)',
  idx_comments_case: 'comments (case_id)',
  idx_evidence_case_upd: 'evidence (case_id, updated_at)',
  // Not the case first: SQLite would take it for all that is asked of a case.
  idx_evidence_hash: 'evidence (sha256_hash, case_id)',
  idx_evidence_library: `evidence (${LIBRARY_INDEX_COLUMNS})`,
  // These two tell each sign-in which files to look for, without reading all evidence.
  idx_evidence_folder: FOLDER_INDEX,
  idx_evidence_media: "evidence (id) WHERE image_path <> '' OR attachment_path <> ''",
  idx_custody_events_evidence: 'evidence_custody_events (evidence_id, created_at)',
  idx_case_map_items_case_upd: 'case_map_items (case_id, updated_at)',
  idx_tags_normalized_name: 'tags (normalized_name)',
  idx_case_tags_case: 'case_tags (case_id)',
  idx_case_tags_tag: 'case_tags (tag_id)',
  idx_case_assets_case: 'case_assets (case_id)',
  idx_case_assets_asset_number: 'case_assets (asset_number)',
  idx_case_people_case: 'case_people (case_id)',
  idx_case_people_name: 'case_people (last_name, first_name)',
  idx_case_places_case: 'case_places (case_id)',
  idx_case_places_region: 'case_places (city, province)',
  idx_case_alarms_case: 'case_alarms (case_id)',
  idx_case_alarms_type: 'case_alarms (device_type)',
  idx_case_alarms_event: 'case_alarms (event_at)',
  idx_case_map_state_lock: 'case_map_workspace_state (is_locked, updated_at)',
  idx_case_map_workspaces_case_order: 'case_map_workspaces (case_id, sort_order)',
  idx_case_map_items_workspace: 'case_map_items (workspace_id, id)',
  idx_case_map_artifacts_workspace: 'case_map_artifacts (workspace_id, lock_sequence)',
  idx_case_map_plan_revisions_workspace: 'case_map_plan_revisions (workspace_id, plan_id, revision_number)',
  idx_case_map_artifacts_case: 'case_map_artifacts (case_id, lock_sequence)',
  idx_case_map_plan_revisions_case: 'case_map_plan_revisions (case_id, plan_id, revision_number)',
  idx_case_map_items_case_type: 'case_map_items (case_id, item_type)',
  idx_case_map_items_case_category: 'case_map_items (case_id, category)',
  idx_case_map_items_place: 'case_map_items (place_id)',
  idx_case_map_items_motion_path: 'case_map_items (case_id, motion_path_id)',
  idx_case_statements_case_status: 'case_statements (case_id, status, statement_number, revision_number)',
  idx_recon_sessions_case_updated: 'recon_sessions (case_id, updated_at, id)',
  idx_recon_sources_session_order: 'recon_sources (session_id, source_precedence, id)',
  idx_recon_events_source: 'recon_events (source_id)',
  idx_recon_events_session_timeline: 'recon_events (session_id, is_excluded, recon_ts, id)',
  idx_recon_clips_session_start: 'recon_clips (session_id, clip_start_at, id)',
  idx_recon_map_clips_session_start: 'recon_map_clips (session_id, clip_start_at, id)',
  idx_recon_map_clips_artifact: 'recon_map_clips (map_artifact_id)',
  idx_cases_last_changed: 'cases (updated_at DESC)',
  idx_cases_number_key: `cases (${CASE_NUMBER_KEY})`,
  // Holds no row in an up-to-date database, which would otherwise read all evidence at each open.
  idx_evidence_without_file: "evidence (id) WHERE path IS NULL AND item_type = 'file'",
  // The same for the events of all logs.
  idx_recon_events_without_log_values: EVENTS_WITHOUT_LOG_VALUES,
} as const;

/** The only unique index. */
export const UNIQUE_INDEX = 'idx_tags_normalized_name';
