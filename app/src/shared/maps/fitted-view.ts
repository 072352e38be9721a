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

/** The smallest box around the items. Null without any. */
export function getMapBoundsForItems(items: readonly PlacedItem[]): MapBounds | null {
  const box = { minLat: Infinity, maxLat: -Infinity, minLng: Infinity, maxLng: -Infinity };
  const acrossAntimeridian = { minLng: Infinity, maxLng: -Infinity };
  for (const { lat, lng } of items.flatMap(pointsOf)) {
    box.minLat = Math.min(box.minLat, lat);
    box.maxLat = Math.max(box.maxLat, lat);
    box.minLng = Math.min(box.minLng, lng);
    box.maxLng = Math.max(box.maxLng, lng);
    const eastern = lng < 0 ? lng + 360 : lng;
    acrossAntimeridian.minLng = Math.min(acrossAntimeridian.minLng, eastern);
    acrossAntimeridian.maxLng = Math.max(acrossAntimeridian.maxLng, eastern);
  }
  if (box.minLat === Infinity) return null;
  const isTorn =
    box.maxLng - box.minLng > Math.max(180, acrossAntimeridian.maxLng - acrossAntimeridian.minLng);
  return isTorn ? { ...box, ...acrossAntimeridian } : box;
}

/** The view that shows all items on a canvas of this size, as large as whole zoom levels allow. */
export function getFittedMapViewForItems(
  items: readonly PlacedItem[],
  canvas: { readonly width: number; readonly height: number },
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
    zoom: Math.max(MIN_ZOOM, Math.min(fitting, isWide ? WIDE_AREA_ZOOM : MAX_ZOOM)),
  };
}
