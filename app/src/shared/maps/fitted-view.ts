import type { MapItem, MapPoint } from '../cases/map-records.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM, normLng, project, unproject, worldWidth } from './projection.ts';

/** Shown where nothing has been drawn yet. */
export const MAP_DEFAULT_VIEW: MapView = Object.freeze({ lat: 49.2827, lng: -123.1207, zoom: 15 });

/** Items that cover more than this many degrees are shown with the land around them. */
const WIDE_AREA = 20;
const WIDE_AREA_ZOOM = 6;
const METERS_PER_DEGREE = 111_320;

type PlacedItem = Pick<MapItem, 'type' | 'lat' | 'lng' | 'lat2' | 'lng2' | 'radiusM' | 'pathPoints'>;

export interface MapBounds {
  readonly minLat: number;
  readonly maxLat: number;
  readonly minLng: number;
  /** Above 180 where the box lies across the antimeridian. */
  readonly maxLng: number;
}

function pointsOf(item: PlacedItem): readonly MapPoint[] {
  const { type, lat, lng, lat2, lng2, radiusM } = item;
  if (type === 'path') return item.pathPoints;
  if (type === 'circle' && radiusM) {
    const height = radiusM / METERS_PER_DEGREE;
    const width = height / Math.max(0.2, Math.cos((lat * Math.PI) / 180));
    return [
      { lat: lat + height, lng: lng + width },
      { lat: lat - height, lng: lng - width },
    ];
  }
  return lat2 === null || lng2 === null
    ? [{ lat, lng }]
    : [
        { lat, lng },
        { lat: lat2, lng: lng2 },
      ];
}

/** The smallest box around the items, which may reach across the antimeridian. Null without any. */
export function getMapBoundsForItems(items: readonly PlacedItem[]): MapBounds | null {
  const points = items.flatMap(pointsOf);
  const [minLat, maxLat] = endsOf(Float64Array.from(points, ({ lat }) => lat).sort());
  const lngs = Float64Array.from(points, ({ lng }) => lng).sort();
  let [minLng, maxLng] = endsOf(lngs);
  if (minLat === undefined || maxLat === undefined || minLng === undefined || maxLng === undefined)
    return null;
  let widestGap = minLng + 360 - maxLng;
  // The box leaves out the widest gap between two neighbours on the way around the world.
  for (const [index, lng] of lngs.entries()) {
    const next = lngs[index + 1] ?? lng;
    if (next - lng <= widestGap) continue;
    widestGap = next - lng;
    [minLng, maxLng] = [next, lng + 360];
  }
  return { minLat, maxLat, minLng, maxLng };
}

const endsOf = (sorted: Float64Array) => [sorted[0], sorted.at(-1)] as const;

/** The view that shows all items on a canvas of this size, as large as `maxZoom` and whole zoom levels allow. */
export function getFittedMapViewForItems(
  items: readonly PlacedItem[],
  canvas: { readonly width: number; readonly height: number },
  maxZoom = MAX_ZOOM,
): MapView {
  const bounds = getMapBoundsForItems(items);
  if (!bounds) return MAP_DEFAULT_VIEW;
  const { minLat, maxLat, minLng, maxLng } = bounds;
  const width = Math.max(320, canvas.width || 980);
  const height = Math.max(260, canvas.height || 620);
  const [top, bottom] = [project(maxLat, 0, 0).y, project(minLat, 0, 0).y];
  const worldShare = Math.max(
    (maxLng - minLng) / 360 / (0.72 * width),
    (bottom - top) / worldWidth(0) / (0.68 * height),
  );
  const fitting = Math.floor(Math.log2(1 / (worldShare * worldWidth(0))));
  const isWide = maxLat - minLat > WIDE_AREA || maxLng - minLng > WIDE_AREA;
  return {
    lat: unproject(0, (top + bottom) / 2, 0).lat,
    lng: normLng((minLng + maxLng) / 2),
    zoom: Math.max(MIN_ZOOM, Math.min(fitting, maxZoom, isWide ? WIDE_AREA_ZOOM : maxZoom)),
  };
}
