import type { MapItem } from '../../shared/cases/map-records.ts';
import { MAP_ITEM_COLOR, type MapItemType } from '../../shared/maps/map-items.ts';
import {
  normalizeMapIconSize,
  normalizeMapPathPoints,
  storedFlag,
  validateMapFovState,
} from './map-item-values.ts';
import type { MapItemRow } from './map-statements.ts';

/** Throws for a row that breaks the rules of its type, since a map must not show something else than was drawn. */
export function mapItemRecord(row: MapItemRow): MapItem {
  const type = (row.item_type || 'pin') as MapItemType; // Or one of another version, see `ofItemType`.
  const isAtPlace = row.place_id !== null;
  return {
    id: row.id,
    type,
    label: row.label ?? '',
    iconKey: row.icon_key ?? '',
    iconSize: normalizeMapIconSize(row.icon_size),
    note: row.note ?? '',
    color: row.color || MAP_ITEM_COLOR,
    lat: row.lat ?? 0,
    lng: row.lng ?? 0,
    lat2: row.lat2,
    lng2: row.lng2,
    radiusM: row.radius_m,
    placeId: row.place_id,
    category: row.category ?? '',
    weight: row.weight,
    sourceRef: row.source_ref ?? '',
    pathPoints: type === 'path' ? normalizeMapPathPoints(row.path_points_json) : [],
    fovAngleDeg: storedAngle(row),
    motionPathId: row.motion_path_id,
    motionSpeed: row.motion_speed ?? '',
    motionDelayMs: row.motion_delay_ms ?? 0,
    // Earlier versions linked a pin to its place alone.
    linkedEntityType: row.linked_entity_type || (isAtPlace ? 'place' : ''),
    linkedEntityId: row.linked_entity_id || (isAtPlace ? String(row.place_id) : ''),
    linkedEntityLabel: row.linked_entity_label ?? '',
    drawnOnMap: storedFlag(row.drawn_on_map),
    createdBy: row.created_by ?? '',
    createdAt: row.created_at ?? '',
    updatedAt: row.updated_at ?? '',
  };
}

function storedAngle(row: MapItemRow): number | null {
  const angle = row.fov_angle_deg;
  if (row.item_type === 'fov') return validateMapFovState({ ...row, angle }, { clamp: false });
  if (angle !== null) throw new Error('Only field of view map items can store an aperture');
  return null;
}
