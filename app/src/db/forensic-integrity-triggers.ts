import type { Database } from 'better-sqlite3-multiple-ciphers';

/** Raise it with every change of a definition: the next open then rebuilds the whole set. */
export const FORENSIC_TRIGGER_SCHEMA_VERSION = '7';
export const FORENSIC_TRIGGER_META_KEY = 'forensic_integrity_triggers_version';

export interface TriggerDefinition {
  readonly name: string;
  readonly sql: string;
}

/** A trigger that refuses a change of a row when the condition holds. */
const refusal = (name: string, event: string, condition: string, message: string): TriggerDefinition => ({
  name,
  sql: `CREATE TRIGGER ${name} BEFORE ${event} FOR EACH ROW WHEN ${condition}
    BEGIN SELECT RAISE(ABORT, 'QEL integrity rule: ${message}'); END`,
});

const OUTSIDE_PURGE = 'qel_purge_authorized() <> 1';

/** A value that can be set once. `IS NOT` also refuses to take it away again. */
function immutableColumnTrigger(
  name: string,
  table: string,
  column: string,
  message: string,
  { allowEmptyInitial = false } = {},
): TriggerDefinition {
  const isSet = `OLD.${column} IS NOT NULL${allowEmptyInitial ? ` AND OLD.${column} <> ''` : ''}`;
  const condition = `${isSet} AND NEW.${column} IS NOT OLD.${column}`;
  return refusal(name, `UPDATE OF ${column} ON ${table}`, condition, message);
}

/**
 * The same against `INSERT OR REPLACE`, which rewrites a row without an update. Only tables need it whose rows may
 * be deleted; the others' delete guards refuse the replacement.
 */
function replacementGuard(
  table: string,
  column: string,
  message: string,
  { allowEmptyInitial = false } = {},
): TriggerDefinition {
  const isSet = `${column} IS NOT NULL${allowEmptyInitial ? ` AND ${column} <> ''` : ''}`;
  const condition = `EXISTS (SELECT 1 FROM ${table} WHERE id = NEW.id AND ${isSet} AND ${column} IS NOT NEW.${column})`;
  return refusal(`qel_${table}_${column}_replacement`, `INSERT ON ${table}`, condition, message);
}

const appendOnlyUpdateTrigger = (name: string, table: string, message: string): TriggerDefinition =>
  refusal(name, `UPDATE ON ${table}`, 'TRUE', message);

const appendOnlyDeleteTrigger = (name: string, table: string, message: string): TriggerDefinition =>
  refusal(name, `DELETE ON ${table}`, OUTSIDE_PURGE, message);

const anyDiffers = (columns: readonly string[]): string =>
  `(${columns.map((column) => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')})`;

/** What a finalised or voided statement says, who gave it, and the files that hold it. */
const STATEMENT_CONTENT = [
  'case_id',
  'statement_number',
  'revision_number',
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
  immutableColumnTrigger(
    'qel_recon_clips_hash_immutable',
    'recon_clips',
    'file_hash',
    'Reconstruction clip SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  immutableColumnTrigger(
    'qel_recon_sources_hash_immutable',
    'recon_sources',
    'file_hash',
    'Reconstruction source SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  immutableColumnTrigger(
    'qel_evidence_sha256_hash_immutable',
    'evidence',
    'sha256_hash',
    'evidence SHA-256 is immutable after initial assignment',
  ),
  immutableColumnTrigger(
    'qel_evidence_source_times_immutable',
    'evidence',
    'source_mac_times_json',
    'evidence source timestamps are immutable after initial assignment',
  ),
  immutableColumnTrigger(
    'qel_package_hash_immutable',
    'packages',
    'package_hash',
    'package hash is immutable after initial assignment',
  ),
  immutableColumnTrigger(
    'qel_package_version_immutable',
    'packages',
    'version',
    'package version is immutable after initial assignment',
  ),
  appendOnlyUpdateTrigger('qel_logs_append_only_update', 'logs', 'audit log rows are append-only'),
  appendOnlyDeleteTrigger(
    'qel_logs_append_only_delete',
    'logs',
    'audit log rows can be deleted only by authorized case purge',
  ),
  appendOnlyUpdateTrigger(
    'qel_custody_events_append_only_update',
    'evidence_custody_events',
    'custody event rows are append-only',
  ),
  appendOnlyDeleteTrigger(
    'qel_custody_events_append_only_delete',
    'evidence_custody_events',
    'custody events can be deleted only by authorized case purge',
  ),
  immutableColumnTrigger(
    'qel_statement_original_sha256_immutable',
    'case_statements',
    'original_sha256',
    'statement original SHA-256 is immutable after initial assignment',
  ),
  immutableColumnTrigger(
    'qel_statement_pdf_sha256_immutable',
    'case_statements',
    'pdf_sha256',
    'statement PDF SHA-256 is immutable after initial assignment',
  ),
  immutableColumnTrigger(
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
  appendOnlyDeleteTrigger(
    'qel_statement_revisions_delete_restricted',
    'case_statements',
    'statement revisions can be deleted only by authorized case purge',
  ),
  appendOnlyUpdateTrigger(
    'qel_map_artifacts_append_only_update',
    'case_map_artifacts',
    'map artifacts are immutable',
  ),
  appendOnlyDeleteTrigger(
    'qel_map_artifacts_delete_restricted',
    'case_map_artifacts',
    'map artifacts can be deleted only by authorized case purge',
  ),
  appendOnlyUpdateTrigger(
    'qel_map_plan_revisions_append_only_update',
    'case_map_plan_revisions',
    'building plan revisions are immutable',
  ),
  appendOnlyDeleteTrigger(
    'qel_map_plan_revisions_delete_restricted',
    'case_map_plan_revisions',
    'building plan revisions can be deleted only by authorized case purge',
  ),
  refusal(
    'qel_recon_map_clip_provenance_immutable',
    `UPDATE OF ${MAP_CLIP_PROVENANCE.join(', ')} ON recon_map_clips`,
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
  replacementGuard(
    'recon_clips',
    'file_hash',
    'Reconstruction clip SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  replacementGuard(
    'recon_sources',
    'file_hash',
    'Reconstruction source SHA-256 is immutable after initial assignment',
    { allowEmptyInitial: true },
  ),
  replacementGuard('evidence', 'sha256_hash', 'evidence SHA-256 is immutable after initial assignment'),
  replacementGuard(
    'evidence',
    'source_mac_times_json',
    'evidence source timestamps are immutable after initial assignment',
  ),
  replacementGuard('packages', 'package_hash', 'package hash is immutable after initial assignment'),
  replacementGuard('packages', 'version', 'package version is immutable after initial assignment'),
  replacementGuard('recon_map_clips', 'map_artifact_id', 'Timeline Recon map clip provenance is immutable'),
]);

export interface TriggerInstallation {
  /** Whether the set was built anew. */
  readonly installed: boolean;
  readonly version: string;
  readonly triggerCount: number;
  /** Triggers of the set that somebody had removed, or that the file never had. */
  readonly repairedMissingTriggers?: readonly string[];
}

/** Builds the whole set anew when the stored version is another one or a trigger is missing. */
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
  // Looked at without the write lock first: most opens find nothing to do and need not wait for a writer.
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
