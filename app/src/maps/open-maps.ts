import type { OfflineMapConfiguration } from '../shared/maps/offline-map-configuration.ts';
import { setOfflineStateReader } from '../shared/maps/provider-policy.ts';
import type { RequestHandler, Shell } from '../shell/shell.ts';
import { logFor } from '../utils/rolling-log.ts';
import type { MapGateway } from './map-gateway.ts';
import { createMapPages, type OpenMapPage } from './map-page.ts';
import { createMapRequestHandler } from './map-requests.ts';
import type { OfflineMapStore } from './offline-map-store.ts';

/** What the rest of the host uses of maps. */
export interface HostMaps {
  /** The maps that are installed on this workstation. */
  readonly offline: OfflineMapStore;
  /** Where maps come from now. */
  configuration(): OfflineMapConfiguration;
  /** Answers the window's requests for map data. */
  readonly answerRequest: RequestHandler;
  /** Draws a map to take pictures of. */
  readonly openMapPage: OpenMapPage;
}

const AFTER_START_MS = 3000;

export function openMaps(shell: Shell, gateway: MapGateway | undefined, offline: OfflineMapStore): HostMaps {
  const configuration = (): OfflineMapConfiguration => ({
    ...offline.configuration(),
    hasGateway: Boolean(gateway),
  });
  setOfflineStateReader(configuration);
  const requestHandler = (area: string): RequestHandler =>
    createMapRequestHandler({ gateway, offlineMaps: offline, logger: logFor(area) });
  // On first use, Node.js loads all that belongs to fetch, and the host can't answer meanwhile.
  setTimeout(() => new Response(), AFTER_START_MS).unref();
  return {
    offline,
    configuration,
    answerRequest: requestHandler('maps'),
    openMapPage: createMapPages(shell, requestHandler('map-exports')),
  };
}
