import type { OfflineMapConfiguration } from '../shared/maps/offline-map-configuration.ts';
import { setOfflineStateReader } from '../shared/maps/provider-policy.ts';
import type { RequestHandler, Shell } from '../shell/shell.ts';
import { logFor } from '../utils/rolling-log.ts';
import type { MapGateway } from './map-gateway.ts';
import { createMapPages, type OpenMapPage } from './map-page.ts';
import { createMapRequestHandler } from './map-requests.ts';

/** What the rest of the host uses of maps. */
export interface HostMaps {
  /** Where maps come from now. */
  configuration(): OfflineMapConfiguration;
  /** Answers the window's requests for map data. */
  readonly answerRequest: RequestHandler;
  /** Draws a map to take pictures of. */
  readonly openMapPage: OpenMapPage;
}

export function openMaps(shell: Shell, gateway: MapGateway | undefined): HostMaps {
  const configuration = (): OfflineMapConfiguration => ({ enabled: false, hasGateway: Boolean(gateway) });
  setOfflineStateReader(configuration);
  const requestHandler = (area: string): RequestHandler =>
    createMapRequestHandler({ gateway, logger: logFor(area) });
  return {
    configuration,
    answerRequest: requestHandler('maps'),
    openMapPage: createMapPages(shell, requestHandler('map-exports')),
  };
}
