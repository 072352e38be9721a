import type { Database } from 'better-sqlite3-multiple-ciphers';

/** Raise it with every change of a definition: the next open then rebuilds the whole set. */
export const FORENSIC_TRIGGER_SCHEMA_VERSION = '7';
export const FORENSIC_TRIGGER_META_KEY = 'forensic_integrity_triggers_version';

export interface TriggerDefinition {
  readonly name: string;
  readonly sql: string;
}

/** A trigger that refuses a change of a row when the condition holds. */
const refusal = (
  name: string,
  event: string,
  condition: string,
  message: string,
  moment: 'BEFORE' | 'AFTER' = 'BEFORE',
): TriggerDefinition => ({
  name,
  sql: `CREATE TRIGGER ${name} ${moment} ${event} FOR EACH ROW WHEN ${condition}
    BEGIN SELECT RAISE(ABORT, 'QEL integrity rule: ${message}'); END`,
});

const OUTSIDE_PURGE = 'qel_purge_authorized() <> 1';

/**
 * Refuses to change a row whose OLD and NEW values meet the condition. `INSERT OR REPLACE` bypasses update triggers,
 * so a second trigger checks the row that would be replaced.
 */
const changeTriggers = (
  name: string,
  table: string,
  columns: readonly string[],
  condition: string,
  message: string,
): TriggerDefinition[] => [
  refusal(name, `UPDATE OF ${columns.join(', ')} ON ${table}`, condition, message),
  refusal(
    `${name}_on_replace`,
    `INSERT ON ${table}`,
    `EXISTS (SELECT 1 FROM ${table} AS OLD WHERE OLD.id = NEW.id AND ${condition})`,
    message,
  ),
];

/** For a value that can be set once. `IS NOT` also refuses to take it away again. */
function immutableColumnTriggers(
  name: string,
  table: string,
  column: string,
  message: string,
  { allowEmptyInitial = false } = {},
): TriggerDefinition[] {
  const isSet = `OLD.${column} IS NOT NULL${allowEmptyInitial ? ` AND OLD.${column} <> ''` : ''}`;
  return changeTriggers(name, table, [column], `${isSet} AND NEW.${column} IS NOT OLD.${column}`, message);
}

const appendOnlyUpdateTrigger = (name: string, table: string, message: string): TriggerDefinition =>
  refusal(name, `UPDATE ON ${table}`, 'TRUE', message);

/** Whether a row already has the new row's values in columns that are unique together. */
const isTaken = (table: string, unique: readonly string[]): string =>
  `EXISTS (SELECT 1 FROM ${table} WHERE ${unique.map((column) => `${column} = NEW.${column}`).join(' AND ')})`;

/**
 * Only a purge may delete a row. `OR REPLACE` deletes without firing the trigger when recursive triggers are off, so
 * replacing is refused too.
 */
const appendOnlyDeleteTriggers = (
  name: string,
  table: string,
  message: string,
  ...unique: readonly (readonly string[])[]
): TriggerDefinition[] => [
  refusal(name, `DELETE ON ${table}`, OUTSIDE_PURGE, message),
  refusal(
    `${name}_on_replace`,
    `INSERT ON ${table}`,
    [['id'], ...unique].map((columns) => isTaken(table, columns)).join(' OR '),
    message,
  ),
];

const anyDiffers = (columns: readonly string[]): string =>
  `(${columns.map((column) => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')})`;

const KEPT_CUSTODY = 'custody events can be deleted only by authorized case purge';

const STATEMENT_NUMBER = ['case_id', 'statement_number', 'revision_number'];
const KEPT_STATEMENTS = 'statement revisions can be deleted only by authorized case purge';

/** What a finalised or voided statement says, who gave it, and the files that hold it. */
const STATEMENT_CONTENT = [
  ...STATEMENT_NUMBER,
  'supersedes_id',
  'source_kind',
  'provider_entity_type',
  'provider_entity_id',
  'provider_name',
  'provider_role',
  'statement_form',
  'title',
  'method',
  'location',
  'language',
  'interpreter_name',
  'taken_at',
  'recorded_at',
  'created_by',
  'body_html',
  'original_relative_path',
  'original_name',
  'original_mime',
  'original_size_bytes',
  'pdf_relative_path',
  'pdf_size_bytes',
  'previous_pdf_sha256',
  'signature_method',
  'signer_name',
];
const STATEMENT_IS_FINAL = "OLD.status IN ('finalized', 'voided')";

const MAP_CLIP_PROVENANCE = ['session_id', 'map_artifact_id', 'duration_ms', 'created_at'];

/** Whether a table holds the record that the new row names, with the same owner in each given column. */
const names = (column: string, table: string, owners: readonly string[]): string =>
  `EXISTS (SELECT 1 FROM ${table} WHERE id = NEW.${column}${owners.map((owner) => ` AND ${owner} = NEW.${owner}`).join('')})`;

/** A plan state shows a revision of its own owner, and a view without a revision shows nothing. */
const planBroken = (owners: readonly string[]): string =>
  `NEW.active_plan_revision_id IS NOT NULL AND NOT ${names('active_plan_revision_id', 'case_map_plan_revisions', owners)}
    OR NEW.plan_view_enabled = 1 AND NEW.active_plan_revision_id IS NULL`;

/** A locked map has its retained snapshot, an unlocked one has none. */
const lockBroken = (owners: readonly string[]): string =>
  `NEW.is_locked = 1 AND NOT ${names('current_artifact_id', 'case_map_artifacts', owners)}
    OR NEW.is_locked IS NOT 1 AND NEW.current_artifact_id IS NOT NULL`;

const CASE_PLAN_BROKEN = `${OUTSIDE_PURGE} AND (${planBroken(['case_id'])})`;
const CASE_LOCK_BROKEN = lockBroken(['case_id']);
const WORKSPACE_PLAN_BROKEN = `${OUTSIDE_PURGE} AND (
    NOT ${names('workspace_id', 'case_map_workspaces', ['case_id'])} OR ${planBroken(['case_id', 'workspace_id'])})`;
const WORKSPACE_LOCK_BROKEN = lockBroken(['case_id', 'workspace_id']);

export const FORENSIC_TRIGGER_DEFINITIONS: readonly TriggerDefinition[] = Object.freeze([
  ...immutableColumnTriggers(
    'qel_recon_clips_hash_immutable',
    'recon_clips',
    'file_hash',
    'Reconstruction clip SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  ...immutableColumnTriggers(
    'qel_recon_sources_hash_immutable',
    'recon_sources',
    'file_hash',
    'Reconstruction source SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  ...immutableColumnTriggers(
    'qel_evidence_sha256_hash_immutable',
    'evidence',
    'sha256_hash',
    'evidence SHA-256 is immutable after initial assignment',
  ),
  ...immutableColumnTriggers(
    'qel_evidence_source_times_immutable',
    'evidence',
    'source_mac_times_json',
    'evidence source timestamps are immutable after initial assignment',
  ),
  ...immutableColumnTriggers(
    'qel_package_hash_immutable',
    'packages',
    'package_hash',
    'package hash is immutable after initial assignment',
  ),
  ...immutableColumnTriggers(
    'qel_package_version_immutable',
    'packages',
    'version',
    'package version is immutable after initial assignment',
  ),
  appendOnlyUpdateTrigger('qel_logs_append_only_update', 'logs', 'audit log rows are append-only'),
  refusal(
    'qel_logs_append_only_delete',
    'DELETE ON logs',
    OUTSIDE_PURGE,
    'audit log rows can be deleted only by authorized case purge',
  ),
  // Before the insert, NEW.id is -1 unless the statement names an id, so ordinary inserts skip the lookup.
  refusal(
    'qel_logs_append_only_on_replace',
    'INSERT ON logs',
    `NEW.id <> -1 AND ${isTaken('logs', ['id'])}`,
    'audit log rows are append-only',
  ),
  // Refuses a row that would fill the gap left by a purge, and so pass for an older one.
  refusal(
    'qel_logs_append_only_insert',
    'INSERT ON logs',
    "NEW.id <= (SELECT seq FROM sqlite_sequence WHERE name = 'logs')",
    'audit log rows are append-only',
    'AFTER',
  ),
  appendOnlyUpdateTrigger(
    'qel_custody_events_append_only_update',
    'evidence_custody_events',
    'custody event rows are append-only',
  ),
  ...appendOnlyDeleteTriggers(
    'qel_custody_events_append_only_delete',
    'evidence_custody_events',
    KEPT_CUSTODY,
  ),
  // Repeats the foreign key, which a connection can turn off; the events could then attach to another item.
  refusal(
    'qel_custody_events_keep_their_evidence',
    'DELETE ON evidence',
    `${OUTSIDE_PURGE} AND EXISTS (SELECT 1 FROM evidence_custody_events WHERE evidence_id = OLD.id)`,
    KEPT_CUSTODY,
  ),
  refusal('qel_evidence_id_immutable', 'UPDATE ON evidence', 'NEW.id <> OLD.id', 'evidence ID is immutable'),
  ...immutableColumnTriggers(
    'qel_statement_original_sha256_immutable',
    'case_statements',
    'original_sha256',
    'statement original SHA-256 is immutable after initial assignment',
  ),
  ...immutableColumnTriggers(
    'qel_statement_pdf_sha256_immutable',
    'case_statements',
    'pdf_sha256',
    'statement PDF SHA-256 is immutable after initial assignment',
  ),
  ...immutableColumnTriggers(
    'qel_statement_signed_copy_sha256_immutable',
    'case_statements',
    'signed_copy_sha256',
    'statement signed-copy SHA-256 is immutable after initial assignment',
  ),
  refusal(
    'qel_statement_finalized_content_immutable',
    `UPDATE OF ${STATEMENT_CONTENT.join(', ')} ON case_statements`,
    `${STATEMENT_IS_FINAL} AND ${anyDiffers(STATEMENT_CONTENT)}`,
    'finalized statement content is immutable',
  ),
  refusal(
    'qel_statement_finalized_lifecycle_immutable',
    'UPDATE OF status ON case_statements',
    `${STATEMENT_IS_FINAL} AND ${anyDiffers(['status'])}`,
    'finalized statement lifecycle is immutable',
  ),
  ...appendOnlyDeleteTriggers(
    'qel_statement_revisions_delete_restricted',
    'case_statements',
    KEPT_STATEMENTS,
    STATEMENT_NUMBER,
  ),
  refusal(
    'qel_statement_revisions_keep_their_place',
    'UPDATE ON case_statements',
    `NEW.id <> OLD.id OR ${anyDiffers(STATEMENT_NUMBER)} AND ${isTaken('case_statements', STATEMENT_NUMBER)}`,
    KEPT_STATEMENTS,
  ),
  appendOnlyUpdateTrigger(
    'qel_map_artifacts_append_only_update',
    'case_map_artifacts',
    'map artifacts are immutable',
  ),
  ...appendOnlyDeleteTriggers(
    'qel_map_artifacts_delete_restricted',
    'case_map_artifacts',
    'map artifacts can be deleted only by authorized case purge',
    ['case_id', 'lock_sequence'],
  ),
  appendOnlyUpdateTrigger(
    'qel_map_plan_revisions_append_only_update',
    'case_map_plan_revisions',
    'building plan revisions are immutable',
  ),
  ...appendOnlyDeleteTriggers(
    'qel_map_plan_revisions_delete_restricted',
    'case_map_plan_revisions',
    'building plan revisions can be deleted only by authorized case purge',
    ['plan_id', 'revision_number'],
  ),
  ...changeTriggers(
    'qel_recon_map_clip_provenance_immutable',
    'recon_map_clips',
    MAP_CLIP_PROVENANCE,
    anyDiffers(MAP_CLIP_PROVENANCE),
    'Timeline Recon map clip provenance is immutable',
  ),
  refusal(
    'qel_map_plan_state_requires_same_case_revision',
    'INSERT ON case_map_state',
    CASE_PLAN_BROKEN,
    'building plan state requires a same-case active revision',
  ),
  refusal(
    'qel_map_plan_state_update_requires_same_case_revision',
    'UPDATE OF active_plan_revision_id, plan_view_enabled, case_id ON case_map_state',
    CASE_PLAN_BROKEN,
    'building plan state requires a same-case active revision',
  ),
  refusal(
    'qel_map_state_requires_current_artifact',
    'INSERT ON case_map_state',
    CASE_LOCK_BROKEN,
    'locked map state requires a same-case retained artifact',
  ),
  refusal(
    'qel_map_state_update_requires_current_artifact',
    'UPDATE OF is_locked, current_artifact_id, case_id ON case_map_state',
    CASE_LOCK_BROKEN,
    'locked map state requires a same-case retained artifact',
  ),
  refusal(
    'qel_map_workspace_state_requires_same_workspace_revision',
    'INSERT ON case_map_workspace_state',
    WORKSPACE_PLAN_BROKEN,
    'map workspace state requires same-workspace records',
  ),
  refusal(
    'qel_map_workspace_state_update_requires_same_workspace_revision',
    'UPDATE OF workspace_id, case_id, active_plan_revision_id, plan_view_enabled ON case_map_workspace_state',
    WORKSPACE_PLAN_BROKEN,
    'map workspace state requires same-workspace records',
  ),
  refusal(
    'qel_map_workspace_state_requires_current_artifact',
    'INSERT ON case_map_workspace_state',
    WORKSPACE_LOCK_BROKEN,
    'locked map workspace requires its retained artifact',
  ),
  refusal(
    'qel_map_workspace_state_update_requires_current_artifact',
    'UPDATE OF workspace_id, case_id, is_locked, current_artifact_id ON case_map_workspace_state',
    WORKSPACE_LOCK_BROKEN,
    'locked map workspace requires its retained artifact',
  ),
]);

export interface TriggerInstallation {
  /** Whether the set was built again. */
  readonly installed: boolean;
  readonly version: string;
  readonly triggerCount: number;
  /** Triggers of the set that somebody had removed, or that the file never had. */
  readonly repairedMissingTriggers?: readonly string[];
}

/** Builds the whole set again when the stored version is another one or a trigger is missing. */
export function installForensicIntegrityTriggers(db: Database): TriggerInstallation {
  const state = {
    version: FORENSIC_TRIGGER_SCHEMA_VERSION,
    triggerCount: FORENSIC_TRIGGER_DEFINITIONS.length,
  };
  const install = (): TriggerInstallation => {
    const missing = missingTriggers(db);
    if (isCurrentVersion(db) && !missing.length) return { installed: false, ...state };
    for (const { name } of FORENSIC_TRIGGER_DEFINITIONS) db.exec(`DROP TRIGGER IF EXISTS ${name}`);
    for (const { sql } of FORENSIC_TRIGGER_DEFINITIONS) db.exec(sql);
    db.prepare(
      'INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    ).run(FORENSIC_TRIGGER_META_KEY, FORENSIC_TRIGGER_SCHEMA_VERSION);
    return { installed: true, ...state, repairedMissingTriggers: missing };
  };
  // Checked without the write lock first: most opens have nothing to do and needn't wait for a writer.
  if (isCurrentVersion(db) && !missingTriggers(db).length) return { installed: false, ...state };
  return db.transaction(install).immediate();
}

const isCurrentVersion = (db: Database): boolean =>
  db.prepare('SELECT value FROM meta WHERE key = ?').pluck().get(FORENSIC_TRIGGER_META_KEY) ===
  FORENSIC_TRIGGER_SCHEMA_VERSION;

function missingTriggers(db: Database): string[] {
  const present = new Set(db.prepare("SELECT name FROM sqlite_master WHERE type = 'trigger'").pluck().all());
  return FORENSIC_TRIGGER_DEFINITIONS.map(({ name }) => name).filter((name) => !present.has(name));
}

export interface PurgeAuthorization {
  /** Lets this connection delete protected records until the callback, which must be synchronous, ends. */
  run<Result>(callback: () => Result): Result;
}

/** Must come before any statement on the guarded tables: the engine refuses triggers with an unknown function. */
export function createPurgeAuthorization(db: Database): PurgeAuthorization {
  let depth = 0;
  db.function('qel_purge_authorized', () => (depth > 0 ? 1 : 0));
  return Object.freeze({
    run<Result>(callback: () => Result): Result {
      depth += 1;
      try {
        return callback();
      } finally {
        depth -= 1;
      }
    },
  });
}
