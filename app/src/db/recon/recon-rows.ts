/*
 * Turns database rows of the reconstruction into the camelCase records that the page receives. The
 * mappers share no state and write nothing; they settle what null and empty columns mean. With
 * `??` a stored 0 or empty text survives, while `||` also turns these into null or a default, so
 * swapping the two operators changes what the page sees. JSON columns are parsed here, and an
 * empty one stands for an empty list or object.
 */
import { normalizeDateOrder } from '../../shared/recon/date-order.ts';
import type {
  ReconClip,
  ReconEvent,
  ReconMapClip,
  ReconMappingTemplate,
  ReconSession,
  ReconSource,
} from '../../shared/recon/recon-records.ts';
import type {
  ListedEventRow,
  MappingTemplateRow,
  ReconClipRow,
  ReconMapClipRow,
  ReconSessionRow,
  ReconSourceRow,
} from './recon-statements.ts';

/** The records of the reconstruction as the page gets them. A JSON column that can't be read fails the whole list. */

export const mapSession = (row: ReconSessionRow): ReconSession => ({
  id: row.id,
  caseId: row.case_id,
  title: row.title || 'Untitled',
  notes: row.notes ?? '',
  incidentStart: row.incident_start || null,
  incidentEnd: row.incident_end || null,
  viewStateJson: row.view_state_json || null,
  createdAt: row.created_at ?? '',
  updatedAt: row.updated_at ?? '',
});

/**
 * The query has to supply `event_count` beside the columns of the source, because the plain row
 * type lacks it. An empty category becomes 'access', the same fallback that
 * `bulkInsertReconEvents` uses for the events it builds.
 */
export const mapSource = (row: ReconSourceRow & { readonly event_count: number }): ReconSource => ({
  id: row.id,
  sessionId: row.session_id,
  category: row.category || 'access',
  sourceName: row.source_name ?? '',
  originalName: row.original_name || null,
  filePath: row.file_path ?? '',
  fileSize: row.file_size ?? 0,
  fileHash: row.file_hash ?? '',
  rowCount: row.row_count ?? 0,
  originalHeaders: JSON.parse(row.original_headers_json || '[]'),
  mappedHeaders: JSON.parse(row.mapped_headers_json || '{}'),
  dateOrder: normalizeDateOrder(row.date_order),
  templateName: row.template_name || null,
  mappingConfidence: row.mapping_confidence ?? 0,
  parseWarnings: JSON.parse(row.parse_warnings_json || '[]'),
  timeOffsetSeconds: row.time_offset_seconds ?? 0,
  activeStart: row.active_start || null,
  activeEnd: row.active_end || null,
  sourcePrecedence: row.source_precedence ?? 0,
  timeZone: row.time_zone || null,
  eventCount: row.event_count,
  createdAt: row.created_at ?? '',
  updatedAt: row.updated_at ?? '',
});

/**
 * `is_excluded` and `is_in_conflict` become booleans, so null counts as false. The two edit
 * columns give null when empty, whereas the descriptive texts give an empty string.
 */
export const mapEvent = (row: ListedEventRow): ReconEvent => ({
  id: row.id,
  sessionId: row.session_id,
  sourceId: row.source_id,
  category: row.category ?? '',
  originalTs: row.original_ts ?? '',
  parsedTs: row.parsed_ts ?? '',
  reconTs: row.recon_ts ?? '',
  eventType: row.event_type ?? '',
  title: row.title ?? '',
  description: row.description ?? '',
  sourceSystem: row.source_system ?? '',
  device: row.device ?? '',
  person: row.person ?? '',
  location: row.location ?? '',
  vehicle: row.vehicle ?? '',
  organization: row.organization ?? '',
  rawPayload: JSON.parse(row.raw_payload_json || '{}'),
  isExcluded: Boolean(row.is_excluded),
  excludeReason: row.exclude_reason ?? '',
  correctedFields: JSON.parse(row.corrected_fields_json || '{}'),
  reviewNote: row.review_note ?? '',
  manualOrderOverride: row.manual_order_override ?? 0,
  sourcePrecedence: row.source_precedence ?? 0,
  conflictFlag: Boolean(row.is_in_conflict),
  editedAt: row.edited_at || null,
  editedBy: row.edited_by || null,
});

/**
 * A `trim_out_ms` of 0 becomes null just like a missing one, whereas a `trim_in_ms` of 0 stays 0.
 * `assumed_start_at` is passed on untouched, without the empty-to-null step of the other times.
 */
export const mapClip = (row: ReconClipRow): ReconClip => ({
  id: row.id,
  sessionId: row.session_id,
  filePath: row.file_path ?? '',
  fileSize: row.file_size ?? 0,
  label: row.label ?? '',
  originalName: row.original_name || null,
  durationMs: row.duration_ms ?? 0,
  clipStartAt: row.clip_start_at || null,
  clipEndAt: row.clip_end_at || null,
  assumedStartAt: row.assumed_start_at,
  trimInMs: row.trim_in_ms ?? 0,
  trimOutMs: row.trim_out_ms || null,
  isPinned: Boolean(row.is_pinned),
  notes: row.notes ?? '',
  fileHash: row.file_hash || null,
  createdAt: row.created_at ?? '',
  updatedAt: row.updated_at ?? '',
});

/**
 * The end is derived from start and duration: a start of 10:00:00Z with 90000 ms ends at
 * 10:01:30.000Z. Without a start both are null. A start that `Date.parse` can't read makes
 * `toISOString` throw.
 */
export const mapMapClip = (row: ReconMapClipRow): ReconMapClip => ({
  id: row.id,
  sessionId: row.session_id,
  mapArtifactId: row.map_artifact_id,
  label: row.label,
  durationMs: row.duration_ms,
  clipStartAt: row.clip_start_at || null,
  clipEndAt: row.clip_start_at
    ? new Date(Date.parse(row.clip_start_at) + row.duration_ms).toISOString()
    : null,
  isPinned: row.is_pinned === 1,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

/**
 * Headers and date order are read just as in `mapSource`, so equal stored values give equal
 * mappings in a template and a source.
 */
export const mapTemplate = (row: MappingTemplateRow): ReconMappingTemplate => ({
  id: row.id,
  name: row.name ?? '',
  category: row.category ?? '',
  mappedHeaders: JSON.parse(row.mapped_headers_json || '{}'),
  dateOrder: normalizeDateOrder(row.date_order),
  createdAt: row.created_at ?? '',
  updatedAt: row.updated_at ?? '',
});
