import type { MapItem, MapPoint } from '../cases/map-records.ts';
import type { MapFrame } from './map-frame.ts';
import type { MapItemType } from './map-items.ts';
import { getMarkerSize } from './markers.ts';
import type { MotionPosition } from './motion.ts';

/** What is drawn above the ground of a map. */
export interface MapScene {
  readonly frame: MapFrame;
  /** In the order in which they were drawn: a later one lies on top. */
  readonly items: readonly MapItem[];
  /** Markers are smaller on a building plan that is shown alone. */
  readonly markerView: 'geographic' | 'interior';
  /** Where pins are that follow a path at the moment, by their ids. */
  readonly positions: ReadonlyMap<number, MotionPosition>;
  readonly selectedId: number | null;
}

export const placeOf = (item: MapItem, { positions }: MapScene): MapPoint => positions.get(item.id) ?? item;

const NOTE_SIZE = 34;

/** The size of a pin's icon, or of a note's. */
export function markerSizeOf(
  { id, type, iconKey, iconSize }: MapItem,
  { frame, markerView, selectedId }: MapScene,
): number {
  if (type === 'text') return NOTE_SIZE;
  return getMarkerSize(iconKey, frame.view.zoom, id === selectedId, markerView, iconSize);
}

const MARKERS = ['pin', 'text'] as const satisfies readonly MapItemType[];
/** What is drawn as lines, not as an icon with a label. */
export type ShapeType = Exclude<MapItemType, (typeof MARKERS)[number]>;

export const isMarker = ({ type }: MapItem): boolean => MARKERS.some((marker) => marker === type);
