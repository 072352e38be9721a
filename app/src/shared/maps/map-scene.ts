import type { MapItem, MapPoint } from '../cases/map-records.ts';
import type { MapFrame } from './map-frame.ts';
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

export const isMarker = ({ type }: MapItem): boolean => type === 'pin' || type === 'text';
