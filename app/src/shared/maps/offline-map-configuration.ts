/** One of the two tile archives of an offline map package. */
export interface InstalledMapDataset {
  readonly id: string;
  readonly role: 'overview' | 'detail';
  /** West, south, east and north, in degrees. */
  readonly bounds: readonly [number, number, number, number];
  /** In zoom levels of the archive, which lie one below the application's. */
  readonly minZoom: number;
  readonly maxZoom: number;
}

export interface InstalledMap {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly dataDate: string;
  readonly datasets: readonly InstalledMapDataset[];
  readonly attribution: string;
}

/** Where maps come from: the map gateway, an installed package, or nowhere. */
export interface OfflineMapConfiguration {
  readonly enabled: boolean;
  /** False when no map gateway is set up. Then maps have no ground unless a package is enabled. */
  readonly hasGateway?: boolean;
  /** The digest of the installed package. */
  readonly digest?: string | null;
  readonly installationId?: string;
  readonly map?: InstalledMap | null;
  /** Why the chosen package can't be used, if it can't. */
  readonly code?: string;
  readonly [detail: string]: unknown;
}
