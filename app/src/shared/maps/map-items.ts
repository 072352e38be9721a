import type { MapItem, NewMapItem } from '../cases/map-records.ts';

/** What a map item can be and hold. The host refuses everything else. */

export const MAP_ITEM_TYPES = ['pin', 'circle', 'rect', 'text', 'arrow', 'path', 'fov'] as const;
export type MapItemType = (typeof MAP_ITEM_TYPES)[number];

/**
 * What a table has for an item's type. A stored item may be of a type that this version doesn't know: it stays in the
 * list, and is neither drawn nor hit.
 */
export const ofItemType = <Type extends MapItemType, Value>(
  table: Readonly<Record<Type, Value>>,
  type: string,
): Value | undefined => (Object.hasOwn(table, type) ? table[type as Type] : undefined);

export const MAP_ICON_SIZES = ['small', 'medium', 'large'] as const;
export type MapIconSize = (typeof MAP_ICON_SIZES)[number];

/** The kinds of case record that a pin can stand for. */
export const MAP_LINK_TYPES = [
  'person',
  'asset',
  'place',
  'organization',
  'device',
  'vehicle',
  'evidence',
] as const;
export type MapLinkType = (typeof MAP_LINK_TYPES)[number];

export const MAP_ITEM_COLOR = '#ef4444';
/** A path has at least two points. */
export const MAP_PATH_MAX_POINTS = 200;
export const MAP_FOV_MIN_DEG = 5;
export const MAP_FOV_MAX_DEG = 180;
export const MAP_MOTION_MAX_DELAY_MS = 300_000;

const BLANK: MapItem = {
  id: 0,
  type: 'pin',
  label: '',
  iconKey: '',
  iconSize: 'medium',
  note: '',
  color: MAP_ITEM_COLOR,
  lat: 0,
  lng: 0,
  lat2: null,
  lng2: null,
  radiusM: null,
  placeId: null,
  category: '',
  weight: null,
  sourceRef: '',
  pathPoints: [],
  fovAngleDeg: null,
  motionPathId: null,
  motionSpeed: '',
  motionDelayMs: 0,
  linkedEntityType: '',
  linkedEntityId: '',
  linkedEntityLabel: '',
  drawnOnMap: null,
  createdBy: '',
  createdAt: '',
  updatedAt: '',
};

/** A new item as the host returns it, apart from who drew it and when. */
export const asMapItem = (given: NewMapItem, id = 0): MapItem => ({ ...BLANK, ...given, id });
