import type { MapItem, MapPoint } from '../cases/map-records.ts';
import { isolateDirection, showHiddenControls } from '../reports/html.ts';
import { countOf } from '../text.ts';
import { type MapItemType, ofItemType } from './map-items.ts';
import { getMarker } from './markers.ts';

/** How map items are named to people. */

const TYPE_WORDS: Readonly<Record<MapItemType, string>> = {
  pin: 'Pin',
  circle: 'Circle',
  rect: 'Box',
  text: 'Note',
  arrow: 'Arrow',
  path: 'Path',
  fov: 'Field of View',
};

/** "Pin", "Box" and so on. */
export const getIncidentMapItemTypeLabel = (type: string): string =>
  ofItemType(TYPE_WORDS, type) ?? TYPE_WORDS.arrow;

/** The kind of an item; of a pin, that of its marker. */
export const getMapDisplayTypeLabel = ({ type, iconKey }: Pick<MapItem, 'type' | 'iconKey'>): string =>
  type === 'pin' ? getMarker(iconKey).label : getIncidentMapItemTypeLabel(type);

const formatMapCoord = (degrees: number): string => degrees.toFixed(5);

/** "49.28270, -123.12070" */
export const formatMapPoint = ({ lat, lng }: MapPoint): string =>
  `${formatMapCoord(lat)}, ${formatMapCoord(lng)}`;

/** Stands in place of coordinates and distances where there was no map that would give them a meaning. */
export const DRAWN_WITHOUT_MAP = 'Drawn without a map';

/** The selected item in one line. An Arabic label doesn't reorder the coordinates after it. */
export function getMapItemSummary(item: MapItem, isWithoutMap = false): string {
  const label = item.label || getIncidentMapItemTypeLabel(item.type);
  return `${isolateDirection(showHiddenControls(label))} - ${measureOf(item, isWithoutMap)}`;
}

function measureOf(item: MapItem, isWithoutMap: boolean): string {
  if (item.type === 'fov') return `${Math.round(item.fovAngleDeg ?? 60)} degrees`;
  if (item.type === 'path') return countOf(item.pathPoints.length, 'point');
  if (isWithoutMap) return DRAWN_WITHOUT_MAP;
  if (item.type === 'circle') return `radius ${Math.round(item.radiusM ?? 0)} m`;
  return formatMapPoint(item);
}

const automaticLabel = (type: string): RegExp =>
  new RegExp(`^${getIncidentMapItemTypeLabel(type)}\\s+(\\d+)$`, 'i');

/** Whether an item may have got this label by itself. */
export const isAutomaticLabel = (type: string, label: string): boolean =>
  automaticLabel(type).test(label.trim());

/** The label of a new item, such as "Pin 5": one more than the highest number among the items of its type. */
export function getNextMapAutoLabel(
  items: readonly Pick<MapItem, 'type' | 'label'>[],
  type: MapItemType,
): string {
  const pattern = automaticLabel(type);
  let highest = 0;
  for (const item of items) {
    const number = item.type === type && pattern.exec(item.label.trim())?.[1];
    if (number) highest = Math.max(highest, Number(number));
  }
  return `${getIncidentMapItemTypeLabel(type)} ${highest + 1}`;
}

const GENERIC_LABEL = /^(pin|incident pin|map note)(\s*#?\d+)?$/i;

/** Whether a label says no more than its marker, so that others may take its room. */
export const isGenericLabel = (label: string): boolean => GENERIC_LABEL.test(label.trim());
