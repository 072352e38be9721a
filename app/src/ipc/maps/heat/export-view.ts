import { getGlobalHeatVisualRadius, type HeatOptions } from '../../../shared/maps/heat-pixels.ts';
import { type LockedMapView, MAX_LOCKED_MAP_DIMENSION } from '../../../shared/maps/locked-view.ts';
import {
  clampLat,
  MAX_ZOOM,
  type MapView,
  MIN_ZOOM,
  normLng,
  project,
  shortestWorldDelta,
  unproject,
} from '../../../shared/maps/projection.ts';
import { readNumber, readRecord } from '../../../shared/values/read.ts';

type Given = Readonly<Record<string, unknown>>;

const DEFAULT_WIDTH = 1500;
const DEFAULT_ZOOM = 12;
const DEFAULT_PADDING = 36;

/** The size of the heat map's picture, in layout pixels: a little more than the page shows. */
export function getGlobalHeatSnapshotSize({ width: given }: Given) {
  const width = Math.round((readNumber(given) || DEFAULT_WIDTH) * 1.16);
  const bounded = Math.min(MAX_LOCKED_MAP_DIMENSION, Math.max(1700, width));
  return { width: bounded, height: Math.max(980, Math.round(bounded / 1.72)) };
}

/** The view that shows all that the page shows, or else the page's own. */
export function getGlobalHeatExportView(view: Given, exportMeta: Given): LockedMapView {
  const size = getGlobalHeatSnapshotSize(exportMeta);
  const bounds = readRecord(exportMeta.visibleBounds);
  const padding = readNumber(bounds.paddingPx) ?? readNumber(exportMeta.boundsPaddingPx) ?? DEFAULT_PADDING;
  const fitted = getViewForBounds(bounds, size, Math.max(18, padding));
  return { ...(fitted ?? ownView(view)), ...size };
}

/**
 * The heat's radius and focus, so that the picture looks as the page does: it is larger, and shows some land around what
 * the page shows. `radius` is the user's setting.
 */
export function getHeatOnPage(
  { zoom }: MapView,
  view: Given,
  { visibleBounds }: Given,
  radius: number,
): Pick<HeatOptions, 'radius' | 'focus'> {
  const pageZoom = readNumber(view.zoom) || zoom;
  const bounds = readRecord(visibleBounds);
  const corner = (lat: unknown, lng: unknown) => project(readNumber(lat) ?? 0, readNumber(lng) ?? 0, zoom);
  const [start, end] = [corner(bounds.north, bounds.west), corner(bounds.south, bounds.east)];
  return {
    radius: getGlobalHeatVisualRadius(radius, pageZoom) * 2 ** (zoom - pageZoom),
    focus: visibleBounds
      ? { width: Math.abs(shortestWorldDelta(start.x, end.x, zoom)), height: Math.abs(end.y - start.y) }
      : undefined,
  };
}

const zoomWithin = (zoom: number): number => Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom));

const ownView = ({ lat, lng, zoom }: Given): MapView => ({
  lat: clampLat(readNumber(lat) ?? 0),
  lng: normLng(readNumber(lng) ?? 0),
  zoom: zoomWithin(Math.round(readNumber(zoom) || DEFAULT_ZOOM)),
});

/** The highest whole zoom at which the bounds fit into the frame. Null for bounds that aren't numbers. */
export function getViewForBounds(
  bounds: Given,
  { width, height }: { readonly width: number; readonly height: number },
  padding: number,
): MapView | null {
  const [north, south] = [readNumber(bounds.north), readNumber(bounds.south)];
  const [west, east] = [readNumber(bounds.west), readNumber(bounds.east)];
  if (north === null || south === null || west === null || east === null) return null;
  const [start, end] = [project(north, west, 0), project(south, east, 0)];
  const spanX = shortestWorldDelta(start.x, end.x, 0);
  const zoom = Math.min(
    Math.log2(Math.max(320, width - 2 * padding) / Math.max(1e-6, Math.abs(spanX))),
    Math.log2(Math.max(240, height - 2 * padding) / Math.max(1e-6, Math.abs(end.y - start.y))),
  );
  return { ...unproject(start.x + spanX / 2, (start.y + end.y) / 2, 0), zoom: zoomWithin(Math.floor(zoom)) };
}
