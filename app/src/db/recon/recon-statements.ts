/*
 * Describes the rows of the recon tables and prepares the statements that read and write them on
 * one connection. `prepareReconStatements` merges five groups, for sessions, sources, events,
 * clips and templates, into one flat object. Reads and deletes are written out as SQL, while most
 * inserts and updates name their columns and leave the SQL to `writesTo`. The event lists and the
 * stored conflict mark share the fragment `IN_CONFLICT`, so a change to that rule reaches them
 * together.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writesTo } from '../table-writes.ts';

export interface ReconSessionRow {
  readonly id: number;
  readonly case_id: number;
  readonly title: string | null;
  readonly notes: string | null;
  readonly incident_start: string | null;
  readonly incident_end: string | null;
  readonly view_state_json: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

/** An imported CSV log. */
export interface ReconSourceRow {
  readonly id: number;
  readonly session_id: number;
  readonly category: string | null;
  readonly source_name: string | null;
  readonly original_name: string | null;
  readonly file_path: string | null;
  readonly file_size: number | null;
  readonly file_hash: string | null;
  /**
   * Written at import and absent from `SOURCE_FIELDS`, so an update of the source keeps it. The
   * `event_count` of the source list is counted from the stored events instead, and the two can
   * differ.
   */
  readonly row_count: number | null;
  readonly original_headers_json: string | null;
  readonly mapped_headers_json: string | null;
  readonly date_order: string;
  readonly template_name: string | null;
  readonly mapping_confidence: number | null;
  readonly parse_warnings_json: string | null;
  readonly time_offset_seconds: number | null;
  readonly active_start: string | null;
  readonly active_end: string | null;
  /**
   * Among events at the same time, those of the source with the lower number come first. NULL
   * sorts before any number in SQLite.
   */
  readonly source_precedence: number | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
  /** In which its times without a zone were read, such as "Europe/Berlin". */
  readonly time_zone: string | null;
}

export interface ReconEventRow {
  readonly id: number;
  readonly session_id: number;
  readonly source_id: number;
  readonly category: string | null;
  /** The time as the log has it, as it was read, and as it stands on the timeline. */
  readonly original_ts: string | null;
  readonly parsed_ts: string | null;
  /**
   * Sorted and compared as text, so two spellings of one instant, such as `10:00` and `10:00:00`,
   * count as different times.
   */
  readonly recon_ts: string | null;
  readonly event_type: string | null;
  readonly title: string | null;
  readonly description: string | null;
  readonly source_system: string | null;
  readonly device: string | null;
  readonly person: string | null;
  readonly location: string | null;
  readonly vehicle: string | null;
  readonly organization: string | null;
  readonly raw_payload_json: string | null;
  readonly is_excluded: 0 | 1 | null;
  readonly exclude_reason: string | null;
  /**
   * NULL, an empty string and `{}` all mean that nothing was corrected.
   * `assertSourceEventsReplaceable` takes anything else for analyst work and throws.
   */
  readonly corrected_fields_json: string | null;
  readonly review_note: string | null;
  readonly manual_order_override: number | null;
  /**
   * The stored mark, which `stmtMarkConflicts` brings up to date; `is_in_conflict` of a listed row
   * is worked out afresh on each read.
   */
  readonly conflict_flag: 0 | 1 | null;
  readonly edited_at: string | null;
  readonly edited_by: string | null;
}

export type ListedEventRow = ReconEventRow & {
  readonly source_precedence: number | null;
  readonly is_in_conflict: 0 | 1;
};

export interface ReconClipRow {
  readonly id: number;
  readonly session_id: number;
  readonly file_path: string | null;
  readonly file_size: number | null;
  readonly label: string | null;
  readonly original_name: string | null;
  readonly duration_ms: number | null;
  readonly clip_start_at: string | null;
  readonly clip_end_at: string | null;
  readonly trim_in_ms: number | null;
  readonly trim_out_ms: number | null;
  readonly is_pinned: 0 | 1 | null;
  readonly notes: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
  readonly file_hash: string | null;
  /** Where the timeline shows it until somebody gives its start. */
  readonly assumed_start_at: string | null;
}

/** The retained snapshot of a locked map, placed on the timeline. */
export interface ReconMapClipRow {
  readonly id: number;
  readonly session_id: number;
  readonly map_artifact_id: string;
  readonly label: string;
  readonly duration_ms: number;
  readonly clip_start_at: string | null;
  readonly is_pinned: 0 | 1;
  readonly created_at: string;
  readonly updated_at: string;
}

export interface MappingTemplateRow {
  readonly id: number;
  readonly name: string | null;
  readonly category: string | null;
  readonly mapped_headers_json: string | null;
  readonly date_order: string;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

/** What can change of a source after its import. */
const SOURCE_FIELDS = [
  'category',
  'source_name',
  'original_headers_json',
  'mapped_headers_json',
  'date_order',
  'template_name',
  'mapping_confidence',
  'parse_warnings_json',
  'time_offset_seconds',
  'active_start',
  'active_end',
  'source_precedence',
  'time_zone',
  'updated_at',
] as const;

/** What can change of a clip after its import, and its hash, which is written back as it is. */
const CLIP_FIELDS = [
  'label',
  'duration_ms',
  'clip_start_at',
  'clip_end_at',
  'assumed_start_at',
  'trim_in_ms',
  'trim_out_ms',
  'is_pinned',
  'notes',
  'file_hash',
  'updated_at',
] as const;

/**
 * Whether the `event` stands at the same time as another one of its session. Excluded events, and those without a time,
 * never do. Where there is no database, `createConflictMarks` has the same rule.
 */
export const IN_CONFLICT = `
  coalesce(event.is_excluded = 0 AND trim(event.recon_ts) <> '' AND EXISTS (
    SELECT 1 FROM recon_events other
    WHERE other.session_id = event.session_id AND other.is_excluded = 0 AND other.recon_ts = event.recon_ts
      AND other.id <> event.id), 0)`;

/**
 * Needs the aliases `event` and `source` in the query. An override only settles ties of equal time
 * and precedence: at 10:00, an event of precedence 1 with override 9 still comes before one of
 * precedence 2 with override 0. The id settles what is left, so repeated reads give the same
 * order.
 */
export const TIMELINE_ORDER =
  'event.recon_ts, source.source_precedence, event.manual_order_override, event.id';

/**
 * Preparing compiles SQL against the schema, so the tables and columns must exist by now,
 * including appended ones such as `date_order`. Keys must stay unique across the groups, because a
 * later spread silently replaces an earlier statement of the same name.
 */
export function prepareReconStatements(db: Database) {
  return {
    ...prepareSessionStatements(db),
    ...prepareSourceStatements(db),
    ...prepareEventStatements(db),
    ...prepareClipStatements(db),
    ...prepareTemplateStatements(db),
  };
}

/**
 * The list starts with the session updated last and, for equal times, the higher id.
 * `view_state_json` is not among the inserted columns, so only an update gives it a value from the
 * caller.
 */
function prepareSessionStatements(db: Database) {
  const sessions = writesTo<ReconSessionRow>(db, 'recon_sessions');
  return {
    stmtListReconSessions: db.prepare<[case_id: number], ReconSessionRow>(
      'SELECT * FROM recon_sessions WHERE case_id = ? ORDER BY updated_at DESC, id DESC',
    ),
    stmtGetReconSession: db.prepare<[id: number], ReconSessionRow>(
      'SELECT * FROM recon_sessions WHERE id = ?',
    ),
    stmtInsertReconSession: sessions.insert([
      'case_id',
      'title',
      'notes',
      'incident_start',
      'incident_end',
      'created_at',
      'updated_at',
    ]),
    stmtUpdateReconSession: sessions.update({
      by: ['id'],
      set: ['title', 'notes', 'incident_start', 'incident_end', 'view_state_json', 'updated_at'],
    }),
    stmtDeleteReconSession: db.prepare<[id: number]>('DELETE FROM recon_sessions WHERE id = ?'),
  };
}

/**
 * `SOURCE_FIELDS` serves both insert and update, so a field added there is written by both. The
 * session and the file's path, size and hash are set by the insert alone. The list counts events
 * in a subquery, so a source without events is still listed, with 0, and excluded events are
 * counted too.
 */
function prepareSourceStatements(db: Database) {
  const sources = writesTo<ReconSourceRow>(db, 'recon_sources');
  return {
    stmtListReconSources: db.prepare<
      [session_id: number],
      ReconSourceRow & { readonly event_count: number }
    >(`
      SELECT source.*, (SELECT count(*) FROM recon_events WHERE source_id = source.id) AS event_count
      FROM recon_sources source WHERE source.session_id = ? ORDER BY source.source_precedence, source.id`),
    stmtGetReconSource: db.prepare<[id: number], ReconSourceRow>('SELECT * FROM recon_sources WHERE id = ?'),
    stmtInsertReconSource: sources.insert([
      ...SOURCE_FIELDS,
      'session_id',
      'original_name',
      'file_path',
      'file_size',
      'file_hash',
      'row_count',
      'created_at',
    ]),
    stmtUpdateReconSource: sources.update({ by: ['id'], set: SOURCE_FIELDS }),
    stmtDeleteReconSource: db.prepare<[id: number]>('DELETE FROM recon_sources WHERE id = ?'),
  };
}

/**
 * Ends before any WHERE or ORDER BY, so that a caller can append its own, as `prepareEventLists`
 * does. The inner join leaves out an event whose source row is missing.
 */
export const LISTED_EVENTS = `
  SELECT event.*, source.source_precedence, ${IN_CONFLICT} AS is_in_conflict
  FROM recon_events event JOIN recon_sources source ON source.id = event.source_id`;

/** The two lists of a session's events. The connection may be read-only. */
export function prepareEventLists(db: Database) {
  // `only` becomes part of the SQL text, so it must be a fixed condition that begins with AND, not
  // a value from outside.
  const list = (only = '') =>
    db.prepare<[session_id: number], ListedEventRow>(
      `${LISTED_EVENTS} WHERE event.session_id = ? ${only} ORDER BY ${TIMELINE_ORDER}`,
    );
  // A NULL `is_excluded` fails the test `= 0`, so such an event appears only in the second list.
  return { stmtListReconEvents: list('AND event.is_excluded = 0'), stmtListAllReconEvents: list() };
}

/**
 * The update sets none of an event's three times; `createSourceEvents` writes those. Excluding an
 * event can end the conflict of another one at the same time, yet the update leaves
 * `conflict_flag` alone, so `stmtMarkConflicts` has to recompute the whole session. It writes only
 * rows whose mark differs: if 2 of 500 events change, 2 are written. Its `IS NOT` also reaches
 * marks that are NULL, which `<>` would pass over.
 */
function prepareEventStatements(db: Database) {
  const events = writesTo<ReconEventRow>(db, 'recon_events');
  return {
    ...prepareEventLists(db),
    stmtUpdateReconEvent: events.update({
      by: ['id'],
      set: [
        'event_type',
        'title',
        'description',
        'device',
        'person',
        'location',
        'review_note',
        'corrected_fields_json',
        'is_excluded',
        'exclude_reason',
        'manual_order_override',
        'edited_at',
        'edited_by',
      ],
    }),
    stmtDeleteReconSourceEvents: db.prepare<[source_id: number]>(
      'DELETE FROM recon_events WHERE source_id = ?',
    ),
    /** Most events keep their mark, and to write them again would take ten times as long. */
    stmtMarkConflicts: db.prepare<[{ readonly session_id: number }]>(`
      UPDATE recon_events AS event SET conflict_flag = ${IN_CONFLICT}
      WHERE session_id = :session_id AND conflict_flag IS NOT ${IN_CONFLICT}`),
  };
}

/**
 * Both lists sort by `clip_start_at`, so clips without a start come first, and `assumed_start_at`
 * has no part in the order. The update of a map clip leaves its artifact and duration as inserted,
 * whereas that of a video clip can change the duration.
 */
function prepareClipStatements(db: Database) {
  const clips = writesTo<ReconClipRow>(db, 'recon_clips');
  const mapClips = writesTo<ReconMapClipRow>(db, 'recon_map_clips');
  return {
    stmtListReconClips: db.prepare<[session_id: number], ReconClipRow>(
      'SELECT * FROM recon_clips WHERE session_id = ? ORDER BY clip_start_at, id',
    ),
    stmtInsertReconClip: clips.insert([
      ...CLIP_FIELDS,
      'session_id',
      'file_path',
      'file_size',
      'original_name',
      'created_at',
    ]),
    stmtUpdateReconClip: clips.update({ by: ['id'], set: CLIP_FIELDS }),
    stmtDeleteReconClip: db.prepare<[id: number]>('DELETE FROM recon_clips WHERE id = ?'),

    stmtListReconMapClips: db.prepare<[session_id: number], ReconMapClipRow>(
      'SELECT * FROM recon_map_clips WHERE session_id = ? ORDER BY clip_start_at, id',
    ),
    stmtInsertReconMapClip: mapClips.insert([
      'session_id',
      'map_artifact_id',
      'label',
      'duration_ms',
      'clip_start_at',
      'is_pinned',
      'created_at',
      'updated_at',
    ]),
    stmtUpdateReconMapClip: mapClips.update({
      by: ['id'],
      set: ['label', 'clip_start_at', 'is_pinned', 'updated_at'],
    }),
    stmtDeleteReconMapClip: db.prepare<[id: number]>('DELETE FROM recon_map_clips WHERE id = ?'),
  };
}

/**
 * The name is the key, and `ON CONFLICT` needs a unique index on it. Saving under a name already
 * in use rewrites the category, headers, date order and `updated_at`, but keeps the row's id and
 * its first `created_at`.
 */
function prepareTemplateStatements(db: Database) {
  return {
    stmtListMappingTemplates: db.prepare<[], MappingTemplateRow>(
      'SELECT * FROM recon_mapping_templates ORDER BY name',
    ),
    stmtListMappingTemplatesCat: db.prepare<[category: string], MappingTemplateRow>(
      'SELECT * FROM recon_mapping_templates WHERE category = ? ORDER BY name',
    ),
    stmtUpsertMappingTemplate: db.prepare<[Omit<MappingTemplateRow, 'id'>]>(`
      INSERT INTO recon_mapping_templates
        (name, category, mapped_headers_json, date_order, created_at, updated_at)
      VALUES (:name, :category, :mapped_headers_json, :date_order, :created_at, :updated_at)
      ON CONFLICT (name) DO UPDATE SET
        category = excluded.category,
        mapped_headers_json = excluded.mapped_headers_json,
        date_order = excluded.date_order,
        updated_at = excluded.updated_at`),
    stmtDeleteMappingTemplate: db.prepare<[name: string]>(
      'DELETE FROM recon_mapping_templates WHERE name = ?',
    ),
  };
}
