/*
 * Turns a stored map row into the record that the rest of the program uses, filling empty columns
 * with defaults. Path points and the field of view's aperture are checked on the way, and a row
 * that breaks their rules throws instead of being repaired.
 */
import type { MapItem, MapPoint } from '../../shared/cases/map-records.ts';
import { MAX_LATITUDE } from '../../shared/maps/projection.ts';
import { readList, readRecord } from '../../shared/values/read.ts';
import type { MapItemRow } from '../maps/map-statements.ts';

/**
 * `Number.isFinite` converts nothing, so null and numeric text such as '55.6' are refused. Both
 * limits are inclusive.
 */
const isPosition = (lat: unknown, lng: unknown): boolean =>
  Number.isFinite(lat) &&
  Number.isFinite(lng) &&
  Math.abs(Number(lat)) <= MAX_LATITUDE &&
  Math.abs(Number(lng)) <= 180;

/** The points of a stored path. No other type has any. */
export function parseStoredMapPathPoints(type: string, json: string | null): MapPoint[] {
  if (type !== 'path') return [];
  let stored: unknown;
  try {
    // A missing or empty text is read as JSON null, so only malformed JSON ends in the catch
    // below.
    stored = JSON.parse(json || 'null');
  } catch (cause) {
    throw new Error('Map path points are invalid', { cause });
  }
  const points = readList(stored).map(readRecord);
  if (points.length < 2 || points.length > 200) throw new Error('Map paths require 2 to 200 points');
  return points.map(({ lat, lng }) => {
    if (!isPosition(lat, lng)) throw new Error('Map path contains invalid coordinates');
    // Only the coordinates are passed on; other members of a stored point are dropped.
    return { lat: Number(lat), lng: Number(lng) };
  });
}

/** The aperture of a stored field of view, in degrees. No other type has one. */
export function parseStoredMapFovAngle(row: MapItemRow): number | null {
  const { lat, lng, lat2, lng2, fov_angle_deg: angle } = row;
  // An aperture on another type is refused, not ignored, so the column is null for all but fields
  // of view.
  if (row.item_type !== 'fov') {
    if (angle !== null) throw new Error('Only field of view map items can store an aperture');
    return null;
  }
  if (!isPosition(lat, lng) || !isPosition(lat2, lng2)) {
    throw new Error('Field of view requires valid apex and centerline coordinates');
  }
  // The second point gives the direction of view, and two equal points would give none.
  if (lat === lat2 && lng === lng2) {
    throw new Error('Field of view centerline coordinates must differ from the apex');
  }
  if (angle === null) throw new Error('Field of view aperture is required');
  // Both ends are allowed: 5 and 180 pass, 4.9 throws.
  if (angle < 5 || angle > 180) {
    throw new Error('Field of view aperture must be between 5 and 180 degrees');
  }
  return angle;
}

/**
 * The aperture check reads the raw row, so a field of view without coordinates throws before the
 * zeros set here for `lat` and `lng` could hide that. Nullable measures such as `radiusM` and
 * `weight` stay null. A row with place 12 and no link of its own is given the link type 'place'
 * and the id '12'.
 */
export function mapItemRecord(row: MapItemRow): MapItem {
  const type = row.item_type || 'pin';
  const isAtPlace = row.place_id !== null;
  return {
    id: row.id,
    type,
    label: row.label ?? '',
    iconKey: row.icon_key ?? '',
    iconSize: row.icon_size || 'medium',
    note: row.note ?? '',
    color: row.color || '#ef4444',
    lat: row.lat ?? 0,
    lng: row.lng ?? 0,
    lat2: row.lat2,
    lng2: row.lng2,
    radiusM: row.radius_m,
    placeId: row.place_id,
    category: row.category ?? '',
    weight: row.weight,
    sourceRef: row.source_ref ?? '',
    pathPoints: parseStoredMapPathPoints(type, row.path_points_json),
    fovAngleDeg: parseStoredMapFovAngle(row),
    motionPathId: row.motion_path_id,
    motionSpeed: row.motion_speed ?? '',
    motionDelayMs: row.motion_delay_ms ?? 0,
    // Earlier versions linked a pin to its place alone.
    linkedEntityType: row.linked_entity_type || (isAtPlace ? 'place' : ''),
    linkedEntityId: row.linked_entity_id || (isAtPlace ? String(row.place_id) : ''),
    linkedEntityLabel: row.linked_entity_label ?? '',
    createdBy: row.created_by ?? '',
    createdAt: row.created_at ?? '',
    updatedAt: row.updated_at ?? '',
  };
}
