/*
 * Turns unchecked placements and stored plan rows into typed values, and throws an error that
 * names the field at fault. Stored rows pass through readMapPlanPlacement too, so a recorded plan
 * has to meet the same limits as a new one. The small readers at the end each handle one kind of
 * value and take the label for the error text. What a single row can't show, the order and linking
 * of revisions, is left to assertUnbrokenPlans.
 */
import type { MapPlanPlacement, MapPlanRevision } from '../../shared/cases/map-records.ts';
import { MAX_LATITUDE, MAX_ZOOM, MIN_ZOOM } from '../../shared/maps/projection.ts';
import { isSha256 } from '../../shared/values/hash.ts';
import { isId, readText } from '../../shared/values/read.ts';
import { storedFlag } from './map-item-values.ts';
import type { MapPlanRevisionRow } from './map-statements.ts';

const MIMES = ['image/png', 'image/jpeg'];
const VIEW_MODES = ['geographic', 'interior'];

/** Reads a placement that nobody has checked yet. Throws for the first rule that it breaks. */
export function readMapPlanPlacement(
  given: {
    /**
     * The member names are checked by the compiler, but each value may be missing or of any type.
     */
    readonly [Member in keyof MapPlanPlacement]?: unknown;
  },
): MapPlanPlacement {
  const centerLat = numberOf(given.centerLat, 'center latitude', -MAX_LATITUDE, MAX_LATITUDE);
  const centerLng = numberOf(given.centerLng, 'center longitude', -180, 180);
  const edgeLat = numberOf(given.edgeLat, 'edge latitude', -MAX_LATITUDE, MAX_LATITUDE);
  const edgeLng = numberOf(given.edgeLng, 'edge longitude', -180, 180);
  // Compares plain numbers, so longitudes -180 and 180 count as different although they are the
  // same meridian.
  if (centerLat === edgeLat && centerLng === edgeLng) {
    throw new Error('Building plan edge must differ from its center');
  }
  const viewMode = wordOf(given.viewMode, 'view mode', VIEW_MODES);
  const minZoom = numberOf(given.minZoom, 'minimum zoom', MIN_ZOOM, MAX_ZOOM);
  const maxZoom = numberOf(given.maxZoom, 'maximum zoom', MIN_ZOOM, MAX_ZOOM);
  // Equal limits pass: 15 to 15 is a range of one zoom level, 15 to 12 is refused.
  if (minZoom > maxZoom) throw invalid('zoom range');
  // alignedOnMap is the one member that is never refused. Anything but a boolean becomes null,
  // which stays distinct from false.
  return {
    name: textOf(given.name, 'name'),
    centerLat,
    centerLng,
    edgeLat,
    edgeLng,
    opacity: numberOf(given.opacity, 'opacity', 0.05, 1),
    minZoom,
    maxZoom,
    viewMode,
    alignedOnMap: typeof given.alignedOnMap === 'boolean' ? given.alignedOnMap : null,
  };
}

/** Throws for a damaged row, which must not pass for the plan that was recorded. */
export function mapMapPlanRevisionRow(row: MapPlanRevisionRow): MapPlanRevision {
  if (!isSha256(row.source_sha256)) throw invalid('source SHA-256');
  // A null workspace becomes '', and a null predecessor stays null, but an empty predecessor
  // throws. The stored flag must go through storedFlag first, because readMapPlanPlacement would
  // turn a 1 into null.
  return {
    id: textOf(row.id, 'revision ID'),
    planId: textOf(row.plan_id, 'ID'),
    caseId: countOf(row.case_id, 'case ID'),
    workspaceId: row.workspace_id ?? '',
    revisionNumber: countOf(row.revision_number, 'revision number'),
    predecessorId: row.predecessor_id === null ? null : textOf(row.predecessor_id, 'predecessor ID'),
    sourceOriginalName: textOf(row.source_original_name, 'source name'),
    sourceRelativePath: managedRelativePath(row.source_relative_path),
    sourceSha256: row.source_sha256,
    sourceSizeBytes: countOf(row.source_size_bytes, 'source size'),
    sourceMime: wordOf(row.source_mime, 'source MIME type', MIMES),
    sourceWidthPx: countOf(row.source_width_px, 'source width'),
    sourceHeightPx: countOf(row.source_height_px, 'source height'),
    ...readMapPlanPlacement({
      name: row.name,
      centerLat: row.center_lat,
      centerLng: row.center_lng,
      edgeLat: row.edge_lat,
      edgeLng: row.edge_lng,
      opacity: row.opacity,
      minZoom: row.min_zoom,
      maxZoom: row.max_zoom,
      viewMode: row.view_mode,
      alignedOnMap: storedFlag(row.aligned_on_map),
    }),
    actor: textOf(row.actor, 'actor'),
    createdAt: textOf(row.created_at, 'creation timestamp'),
  };
}

/** Throws unless the revisions, in their order, form one unbroken line for each plan. A restore may leave out numbers. */
export function assertUnbrokenPlans(revisions: readonly MapPlanRevision[], refusal: string): void {
  for (const [index, revision] of revisions.entries()) {
    // Only neighbours are compared, so the revisions of a plan must stand together in ascending
    // order. A plan that came up again later in the list would have to start at 1 again.
    const before = revisions[index - 1];
    const previous = before?.planId === revision.planId ? before : undefined;
    // Numbers 1, 2, 4 pass if 4 names the id of 2 as its predecessor; 1, 2, 2 fail.
    const isNext = previous
      ? revision.revisionNumber > previous.revisionNumber && revision.predecessorId === previous.id
      : revision.revisionNumber === 1 && revision.predecessorId === null;
    if (!isNext) throw new Error(refusal);
  }
}

const invalid = (label: string) => new Error(`Building plan ${label} is invalid`);

function textOf(value: unknown, label: string): string {
  const text = readText(value);
  if (!text) throw new Error(`Building plan ${label} is required`);
  return text;
}

/**
 * The value is put in lower case before the search, so the words must be lower case themselves:
 * 'Interior' is found as 'interior'. An empty value is reported as required, not as invalid.
 */
function wordOf(value: unknown, label: string, words: readonly string[]): string {
  const word = textOf(value, label).toLowerCase();
  if (!words.includes(word)) throw invalid(label);
  return word;
}

/**
 * Texts such as '180' are refused, not converted. The range test is negated as a whole so that
 * NaN, for which both comparisons are false, is refused too.
 */
function numberOf(value: unknown, label: string, min: number, max: number): number {
  if (typeof value !== 'number' || !(value >= min && value <= max)) throw invalid(label);
  return value;
}

function countOf(value: unknown, label: string): number {
  if (!isId(value)) throw invalid(label);
  return value;
}

function managedRelativePath(value: unknown): string {
  // Backslashes are replaced first, so that the test below also sees a parent step written as
  // '..\'.
  const path = textOf(value, 'source relative path').replaceAll('\\', '/');
  // Refuses a drive letter, a leading slash and '..' as a whole segment: 'a/../x.png' throws,
  // 'a..b/x.png' passes.
  if (/^([a-z]:|\/)|(^|\/)\.\.(\/|$)/i.test(path)) {
    throw new Error('Building plan source relative path must remain inside managed storage');
  }
  return path;
}
