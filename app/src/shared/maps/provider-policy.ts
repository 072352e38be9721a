import type { MapItem, MapState } from '../cases/map-records.ts';
import type { InstalledMapDataset, OfflineMapConfiguration } from './offline-map-configuration.ts';
import type { MapView } from './projection.ts';

/** Decides where the basemap comes from: which tile archive serves a view, and which glyphs and sprites go with it. */

interface CoverageBox {
  readonly west: number;
  readonly south: number;
  readonly east: number;
  readonly north: number;
}

/** A vector tile archive. */
export interface MapDataset {
  readonly id: string;
  readonly archiveUrl: string;
  readonly role?: 'overview' | 'detail';
  /** The lowest zoom at which a detail dataset may be chosen. */
  readonly minSelectZoom?: number;
  readonly coverage?: readonly CoverageBox[];
  /** No installed map covers the view. */
  readonly unavailable?: true;
}

/** What a basemap needs to start. */
export interface MapProviderOptions {
  readonly mapSetId: string;
  readonly datasetId: string;
  readonly archiveUrl: string;
}

/** The id of the dataset for a view that no installed map covers. */
export const OUTSIDE_COVERAGE = 'outside-coverage';

const ONLINE = 'qel-map://online';
const DETAIL_MIN_ZOOM = 9;

const onlineDataset = (id: string, coverage?: readonly CoverageBox[]): MapDataset =>
  Object.freeze({
    id,
    archiveUrl: `${ONLINE}/ranges/${id}.pmtiles`,
    role: coverage ? 'detail' : 'overview',
    ...(coverage && { minSelectZoom: DETAIL_MIN_ZOOM, coverage: Object.freeze(coverage) }),
  });

/** The first dataset that covers a view serves it. */
const ONLINE_DATASETS = Object.freeze([
  onlineDataset('protomaps-v4-20260821-global-overview-z0-8'),
  onlineDataset('protomaps-v4-20260821-north-america-z0-15', [
    { west: -170, south: 7, east: -50, north: 84 },
    { west: 169, south: 48, east: 180, north: 72 },
  ]),
  onlineDataset('protomaps-v4-20260821-europe-z0-15', [{ west: -25, south: 34, east: 45, north: 72 }]),
]);

let configuration: OfflineMapConfiguration = { enabled: false };
let readConfiguration = (): OfflineMapConfiguration => configuration;

/** For the page, which is told of each change. */
export function setOfflineState(next: OfflineMapConfiguration | null | undefined): void {
  configuration = next ?? { enabled: false };
}

/** For the host, which asks the offline map store each time. */
export function setOfflineStateReader(reader: () => OfflineMapConfiguration): void {
  readConfiguration = reader;
}

export const offlineState = (): OfflineMapConfiguration => readConfiguration();

/** Without a gateway, maps behave as if an offline map was chosen and none installed. */
const isOnline = ({ enabled, hasGateway }: OfflineMapConfiguration): boolean =>
  !enabled && hasGateway !== false;

const offlinePrefix = ({ installationId }: OfflineMapConfiguration): string =>
  `qel-map://offline/${installationId || 'unavailable'}`;

const prefixOf = (state: OfflineMapConfiguration): string =>
  isOnline(state) ? ONLINE : offlinePrefix(state);

function datasetsOf(state: OfflineMapConfiguration): readonly MapDataset[] {
  if (isOnline(state)) return ONLINE_DATASETS;
  return (state.map?.datasets ?? []).map((dataset) => installedDataset(dataset, offlinePrefix(state)));
}

function installedDataset(dataset: InstalledMapDataset, prefix: string): MapDataset {
  const [west, south, east, north] = dataset.bounds;
  return {
    ...dataset,
    archiveUrl: `${prefix}/ranges/${dataset.id}.pmtiles`,
    minSelectZoom: dataset.minZoom + 1,
    coverage: [{ west, south, east, north }],
  };
}

/** Read anew each time, because the user can change the source of maps. */
export const MAP_VECTOR_PROVIDER = Object.freeze({
  get id(): string {
    const state = offlineState();
    return isOnline(state) ? 'vardane-protomaps-v4-20260821' : `offline-${state.map?.id || 'unavailable'}`;
  },
  transport: 'pmtiles-vector',
  get mapSetId(): string {
    const state = offlineState();
    return isOnline(state) ? 'protomaps-v4-20260821-world-v1' : `offline-${state.digest || 'unavailable'}`;
  },
  get datasets(): readonly MapDataset[] {
    return datasetsOf(offlineState());
  },
  /** The renderer fills in `{fontstack}` and `{range}`. */
  get glyphsUrl(): string {
    return `${prefixOf(offlineState())}/glyphs/{fontstack}/{range}.pbf`;
  },
  /** The renderer adds the extension. */
  get spriteUrl(): string {
    return `${prefixOf(offlineState())}/sprites/v4/light`;
  },
  /** The credits that go with the map. */
  get attributionText(): string {
    const state = offlineState();
    return (!isOnline(state) && state.map?.attribution) || 'Protomaps · © OpenStreetMap contributors';
  },
  copyrightUrl: 'www.openstreetmap.org/copyright',
});

/** Whether an installed map is chosen that can't be used, for instance because its publisher's key is gone. */
export const isMapUnusable = (): boolean => offlineState().code !== undefined;

/** Whether there is any map to draw on. One that can't be used for now counts: the pins were placed on it. */
export const hasMapData = (): boolean => isMapUnusable() || datasetsOf(offlineState()).length > 0;

/**
 * Whether a map was drawn on plain ground, as far as its last lock tells. For one that was never locked, what counts is
 * whether there is map data now.
 */
export const isDrawnWithoutMap = ({ lockedWithoutMap }: Pick<MapState, 'lockedWithoutMap'>): boolean =>
  lockedWithoutMap ?? !hasMapData();

/** Whether an item's coordinates say where it is. Of one from before this was recorded, only its map tells. */
export const isPlacedOnMap = (
  { drawnOnMap }: Pick<MapItem, 'drawnOnMap'>,
  mapState: Pick<MapState, 'lockedWithoutMap'>,
): boolean => drawnOnMap ?? !isDrawnWithoutMap(mapState);

const holds = ({ west, south, east, north }: CoverageBox, { lat, lng }: MapView): boolean =>
  south <= lat && lat <= north && west <= lng && lng <= east;

export function selectMapDataset(view: MapView): MapDataset {
  const state = offlineState();
  const datasets = datasetsOf(state);
  const details = datasets.filter(({ role }) => role === 'detail');
  const covering = details.find(
    ({ minSelectZoom = 0, coverage = [] }) =>
      view.zoom >= minSelectZoom && coverage.some((box) => holds(box, view)),
  );
  const needsDetail = view.zoom >= (details[0]?.minSelectZoom ?? 10);
  const [overview] = datasets;
  if (overview && (covering || isOnline(state) || !needsDetail)) return covering ?? overview;
  return {
    id: OUTSIDE_COVERAGE,
    archiveUrl: `${offlinePrefix(state)}/ranges/${OUTSIDE_COVERAGE}.pmtiles`,
    unavailable: true,
  };
}

export function resolveMapProviderOptions(view: MapView): MapProviderOptions {
  const { id, archiveUrl } = selectMapDataset(view);
  return Object.freeze({ mapSetId: MAP_VECTOR_PROVIDER.mapSetId, datasetId: id, archiveUrl });
}

/** The datasets that the map gateway serves. */
export const mapDatasetIds = (): string[] => ONLINE_DATASETS.map(({ id }) => id);
