import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GlobalHeatMapItem } from '../../shared/cases/map-records.ts';
import {
  filterGlobalHeatItems,
  type GlobalHeatFilters,
  getGlobalHeatPinTitle,
  getGlobalHeatWeight,
  partByMap,
} from '../../shared/maps/heat-filter.ts';
import { type HeatOptions, type HeatPicture, paintHeat } from '../../shared/maps/heat-pixels.ts';
import type { HeatPin } from '../../shared/maps/heat-snapshot.ts';
import type { LockedMapView } from '../../shared/maps/locked-view.ts';
import { frameProjection } from '../../shared/maps/projection.ts';
import { unpackList } from '../../shared/packed-rows.ts';
import { listHeatItems } from './heat-items.ts';

export interface HeatMapRequest {
  readonly filters: GlobalHeatFilters;
  /** Whether there is map data now. */
  readonly hasMap: boolean;
  readonly view: LockedMapView;
  /** How the heat is painted: see `paintHeat`. */
  readonly heat: Pick<HeatOptions, 'radius' | 'intensity' | 'focus'>;
}

/** What the heat map of all cases shows in one view. */
export interface HeatMapContent {
  readonly heat: HeatPicture;
  /** The pins in sight, as far as they can be told apart. */
  readonly pins: readonly HeatPin[];
  readonly caseIds: readonly number[];
  /** Of all points that the filters let pass, also those out of sight. */
  readonly plottedPoints: number;
  readonly weightedTotal: number;
  /** How many others were drawn without a map. */
  readonly leftOut: number;
}

const MOST_PINS = 2000;

/** For a worker: there can be 100,000 points. Null if no point passes the filters. */
export function readHeatMap(
  db: Database,
  { filters, hasMap, view, heat }: HeatMapRequest,
): HeatMapContent | null {
  const all = unpackList(listHeatItems(db)) as GlobalHeatMapItem[];
  const { placed, leftOut } = partByMap(filterGlobalHeatItems(all, filters), hasMap);
  const points = placed.map((item) => ({ ...item, weight: getGlobalHeatWeight(item) }));
  if (!points.length) return null;
  const { width, height } = view;
  const place = frameProjection(view, width, height);
  const isInSight = (point: GlobalHeatMapItem) => {
    const { x, y } = place(point);
    return x >= 0 && x <= width && y >= 0 && y <= height;
  };
  const spots = points.map((point) => ({ ...place(point), weight: point.weight }));
  return {
    heat: paintHeat(spots, { width, height, ...heat }),
    pins: points
      .filter(isInSight)
      .slice(0, MOST_PINS)
      .map(({ weight, ...item }) => {
        const { id, lat, lng, iconKey, iconSize } = item;
        return { id, lat, lng, label: getGlobalHeatPinTitle(item), iconKey, iconSize, weight };
      }),
    caseIds: [...new Set(points.map(({ caseId }) => caseId))],
    plottedPoints: points.length,
    weightedTotal: points.reduce((total, { weight }) => total + weight, 0),
    leftOut,
  };
}
