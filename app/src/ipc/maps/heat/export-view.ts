import type { HeatOptions } from '../../../shared/maps/heat-pixels.ts';
import { type LockedMapView, MAX_LOCKED_MAP_DIMENSION } from '../../../shared/maps/locked-view.ts';
import {
  clampLat,
  MAX_ZOOM,
  type MapView,
  MIN_ZOOM,
  normLng,
  project,
  shortestWorldDelta,
} from '../../../shared/maps/projection.ts';
import { readNumber, readRecord } from '../../../shared/values/read.ts';

type Given = Readonly<Record<string, unknown>>;
type Size = Pick<LockedMapView, 'width' | 'height'>;

interface HeatExportView {
  /** The page's view, with the land around it that the picture has room for. */
  readonly view: LockedMapView;
  /** How much larger than on the page everything is drawn. */
  readonly scale: number;
  /** The part that the page shows. */
  readonly focus: HeatOptions['focus'];
}

const DEFAULT_WIDTH = 1500;
const DEFAULT_ZOOM = 12;
const DEFAULT_PADDING = 36;
const MAX_SCALE = 4;

/** The size of the heat map's picture in its own pixels. */
export function getGlobalHeatSnapshotSize({ width: given }: Given): Size {
  const width = Math.round((readNumber(given) || DEFAULT_WIDTH) * 1.16);
  const bounded = Math.min(MAX_LOCKED_MAP_DIMENSION, Math.max(1700, width));
  return { width: bounded, height: Math.max(980, Math.round(bounded / 1.72)) };
}

/** Enlarges what the page shows until it fills the picture, so that street names can be read in print. */
export function getGlobalHeatExportView(given: Given, exportMeta: Given): HeatExportView {
  const view = ownView(given);
  const size = getGlobalHeatSnapshotSize(exportMeta);
  const bounds = readRecord(exportMeta.visibleBounds);
  const focus = sizeOfBounds(bounds, view.zoom);
  if (!focus) return { view: { ...view, ...size }, scale: 1, focus };
  const padding = 2 * Math.max(18, readNumber(bounds.paddingPx) ?? DEFAULT_PADDING);
  const fitting = Math.min((size.width - padding) / focus.width, (size.height - padding) / focus.height);
  // In eighths, with sides of whole eights, the picture has whole pixels.
  const scale = Math.min(MAX_SCALE, Math.max(1, Math.floor(8 * fitting)) / 8);
  const sideOf = (pixels: number) => 8 * Math.round(pixels / scale / 8);
  return { view: { ...view, width: sideOf(size.width), height: sideOf(size.height) }, scale, focus };
}

const ownView = ({ lat, lng, zoom }: Given): MapView => ({
  lat: clampLat(readNumber(lat) ?? 0),
  lng: normLng(readNumber(lng) ?? 0),
  zoom: Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, readNumber(zoom) || DEFAULT_ZOOM)),
});

/** In pixels of the map. Undefined for bounds that aren't numbers. */
function sizeOfBounds(bounds: Given, zoom: number): Size | undefined {
  const [north, south] = [readNumber(bounds.north), readNumber(bounds.south)];
  const [west, east] = [readNumber(bounds.west), readNumber(bounds.east)];
  if (north === null || south === null || west === null || east === null) return undefined;
  const [start, end] = [project(north, west, zoom), project(south, east, zoom)];
  return { width: Math.abs(shortestWorldDelta(start.x, end.x, zoom)), height: Math.abs(end.y - start.y) };
}
