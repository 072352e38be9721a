import type { MapPlanRevision } from '../../shared/cases/map-records.ts';
import { MAX_LATITUDE, MAX_ZOOM, MIN_ZOOM } from '../../shared/maps/projection.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { isId, readText } from '../../shared/values/read.ts';
import type { MapPlanRevisionRow } from './map-statements.ts';

/** A row whose values nobody has checked yet. */
type GivenRow = { readonly [Column in keyof MapPlanRevisionRow]: unknown };

const MIMES = ['image/png', 'image/jpeg'];
const VIEW_MODES = ['geographic', 'interior'];

/** Throws for a row that breaks a rule, and names the first one. New revisions pass through it before they are stored. */
export function mapMapPlanRevisionRow(row: GivenRow): MapPlanRevision {
  const place = {
    centerLat: numberOf(row.center_lat, 'center latitude', -MAX_LATITUDE, MAX_LATITUDE),
    centerLng: numberOf(row.center_lng, 'center longitude', -180, 180),
    edgeLat: numberOf(row.edge_lat, 'edge latitude', -MAX_LATITUDE, MAX_LATITUDE),
    edgeLng: numberOf(row.edge_lng, 'edge longitude', -180, 180),
  };
  if (place.centerLat === place.edgeLat && place.centerLng === place.edgeLng) {
    throw new Error('Building plan edge must differ from its center');
  }
  const sourceSha256 = textOf(row.source_sha256, 'source SHA-256');
  if (normalizeSha256(sourceSha256) !== sourceSha256) throw invalid('source SHA-256');
  const sourceMime = wordOf(row.source_mime, 'source MIME type', MIMES);
  const viewMode = wordOf(row.view_mode, 'view mode', VIEW_MODES);
  const minZoom = numberOf(row.min_zoom, 'minimum zoom', MIN_ZOOM, MAX_ZOOM);
  const maxZoom = numberOf(row.max_zoom, 'maximum zoom', MIN_ZOOM, MAX_ZOOM);
  if (minZoom > maxZoom) throw invalid('zoom range');
  return {
    id: textOf(row.id, 'revision ID'),
    planId: textOf(row.plan_id, 'ID'),
    caseId: countOf(row.case_id, 'case ID'),
    workspaceId: readText(row.workspace_id),
    revisionNumber: countOf(row.revision_number, 'revision number'),
    predecessorId: row.predecessor_id === null ? null : textOf(row.predecessor_id, 'predecessor ID'),
    name: textOf(row.name, 'name'),
    sourceOriginalName: textOf(row.source_original_name, 'source name'),
    sourceRelativePath: managedRelativePath(row.source_relative_path),
    sourceSha256,
    sourceSizeBytes: countOf(row.source_size_bytes, 'source size'),
    sourceMime,
    sourceWidthPx: countOf(row.source_width_px, 'source width'),
    sourceHeightPx: countOf(row.source_height_px, 'source height'),
    ...place,
    opacity: numberOf(row.opacity, 'opacity', 0.05, 1),
    minZoom,
    maxZoom,
    viewMode,
    actor: textOf(row.actor, 'actor'),
    createdAt: textOf(row.created_at, 'creation timestamp'),
  };
}

export const toMapPlanRevisionRow = (revision: MapPlanRevision): MapPlanRevisionRow => ({
  id: revision.id,
  plan_id: revision.planId,
  case_id: revision.caseId,
  workspace_id: revision.workspaceId,
  revision_number: revision.revisionNumber,
  predecessor_id: revision.predecessorId,
  name: revision.name,
  source_original_name: revision.sourceOriginalName,
  source_relative_path: revision.sourceRelativePath,
  source_sha256: revision.sourceSha256,
  source_size_bytes: revision.sourceSizeBytes,
  source_mime: revision.sourceMime,
  source_width_px: revision.sourceWidthPx,
  source_height_px: revision.sourceHeightPx,
  center_lat: revision.centerLat,
  center_lng: revision.centerLng,
  edge_lat: revision.edgeLat,
  edge_lng: revision.edgeLng,
  opacity: revision.opacity,
  min_zoom: revision.minZoom,
  max_zoom: revision.maxZoom,
  view_mode: revision.viewMode,
  actor: revision.actor,
  created_at: revision.createdAt,
});

const invalid = (label: string) => new Error(`Building plan ${label} is invalid`);

function textOf(value: unknown, label: string): string {
  const text = readText(value);
  if (!text) throw new Error(`Building plan ${label} is required`);
  return text;
}

function wordOf(value: unknown, label: string, words: readonly string[]): string {
  const word = textOf(value, label).toLowerCase();
  if (!words.includes(word)) throw invalid(label);
  return word;
}

function numberOf(value: unknown, label: string, min: number, max: number): number {
  if (typeof value !== 'number' || !(value >= min && value <= max)) throw invalid(label);
  return value;
}

function countOf(value: unknown, label: string): number {
  if (!isId(value)) throw invalid(label);
  return value;
}

function managedRelativePath(value: unknown): string {
  const path = textOf(value, 'source relative path').replaceAll('\\', '/');
  if (/^([a-z]:|\/)|(^|\/)\.\.(\/|$)/i.test(path)) {
    throw new Error('Building plan source relative path must remain inside managed storage');
  }
  return path;
}
