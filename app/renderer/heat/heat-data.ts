import type { GlobalHeatMapItem } from '../../src/shared/cases/map-records.ts';
import {
  filterGlobalHeatItems,
  type GlobalHeatFilters,
  partByMap,
} from '../../src/shared/maps/heat-filter.ts';
import { getHeatFilterKey } from '../../src/shared/maps/markers.ts';
import { hasMapData } from '../../src/shared/maps/provider-policy.ts';
import type { PageContext } from '../page/context.ts';
import { followSession, onSessionEnd } from '../page/session.ts';

/**
 * The map items of all cases, which the Global Heat Map and the Reports share, and the heat map's filters. A late view
 * that uses them lists `qelHeatData` among its modules.
 */
interface GlobalHeatData {
  /** Pins and drawings of every case, archived ones too; the last changed first. Each load replaces the list. */
  items: readonly GlobalHeatMapItem[];
  /** The heat filter keys of all loaded pins, whether they pass the filters or not. */
  presentTypes: ReadonlySet<string>;
  isLoaded: boolean;
  /** What made the newest load fail, if it did. The items that were there stay. */
  error?: unknown;
  /** Replaced on every change. */
  filters: HeatFilters;
}

interface HeatFilters extends Omit<GlobalHeatFilters, 'pinTypes'> {
  /** The heat filter keys of the chosen markers; null until the user chooses some, so that new ones are shown, too. */
  readonly pinTypes: readonly string[] | null;
}

const freshData = (): GlobalHeatData => ({
  items: [],
  presentTypes: new Set(),
  isLoaded: false,
  error: undefined,
  filters: {
    dateFrom: '',
    dateTo: '',
    timeEnabled: false,
    timeFrom: '18:00',
    timeTo: '06:00',
    pinTypes: null,
  },
});

export const globalHeat = freshData();

let api: PageContext['api'];
let newestLoad: Promise<void> | undefined;
let filtered:
  | (ReturnType<typeof partByMap<GlobalHeatMapItem>> & { readonly from: readonly unknown[] })
  | undefined;

export const qelHeatData = Object.freeze({
  init(context: Pick<PageContext, 'api'>): void {
    api = context.api;
    onSessionEnd(() => {
      Object.assign(globalHeat, freshData());
      newestLoad = undefined;
      filtered = undefined;
    });
  },
});

/**
 * Loads the items if they are missing or the last load failed; with `force` always. Callers share a load that is under
 * way. Resolves even if the load fails: `globalHeat.error` then tells why, and the items are those from before.
 */
export async function ensureGlobalHeatData(force = false): Promise<readonly GlobalHeatMapItem[]> {
  if (force || !globalHeat.isLoaded || globalHeat.error) newestLoad ??= load();
  await newestLoad;
  return globalHeat.items;
}

async function load(): Promise<void> {
  const isSameSession = followSession();
  try {
    const items = await api.globalHeatMapItems();
    if (isSameSession()) holdItems(items);
  } catch (error) {
    if (isSameSession()) globalHeat.error = error;
    console.error('The map items of all cases could not be loaded.', error);
  }
  if (isSameSession()) newestLoad = undefined;
}

function holdItems(items: readonly GlobalHeatMapItem[]): void {
  const pins = items.filter(({ type }) => type.toLowerCase() === 'pin');
  const presentTypes = new Set(pins.map(({ iconKey }) => getHeatFilterKey(iconKey)));
  Object.assign(globalHeat, { items, presentTypes, isLoaded: true, error: undefined });
}

export function changeHeatFilters(change: Partial<HeatFilters>): void {
  globalHeat.filters = { ...globalHeat.filters, ...change };
}

/** The pins that pass the filters and were drawn on a map. The same list until the items or the filters change. */
export const getGlobalHeatFilteredItems = (): readonly GlobalHeatMapItem[] => filterItems().placed;

/** How many pins pass the filters, but were drawn without a map. */
export const countLeftOut = (): number => filterItems().leftOut;

function filterItems(): NonNullable<typeof filtered> {
  const from = [globalHeat.items, globalHeat.filters, hasMapData()] as const;
  if (filtered && from.every((part, index) => part === filtered?.from[index])) return filtered;
  const [items, filters, hasMap] = from;
  const { pinTypes } = filters;
  // An empty list would let all types pass.
  const hasNone = pinTypes?.length === 0;
  const found = hasNone ? [] : filterGlobalHeatItems(items, { ...filters, pinTypes: pinTypes ?? [] });
  filtered = { from, ...partByMap(found, hasMap) };
  return filtered;
}
