import { type BasemapHandle, QelBasemapAdapter } from '../../app/renderer/maps/basemap.ts';
import { loadBasemapRuntime } from '../../app/renderer/maps/basemap-runtime.ts';
import type { HostMeta } from '../../app/src/shared/host-meta.ts';
import type { OfflineMapConfiguration } from '../../app/src/shared/maps/offline-map-configuration.ts';
import type { MapView } from '../../app/src/shared/maps/projection.ts';
import { setOfflineState } from '../../app/src/shared/maps/provider-policy.ts';

declare const qelMeta: HostMeta;

const events: string[] = [];

const mapTools = {
  /** What the basemaps have told: `ready`, or the message of a failure. */
  events,
  /** The last one that was drawn. */
  map: {} as BasemapHandle,
  loadBasemapRuntime,
  /** Draws a basemap in place of the whole page. */
  drawMap(view: MapView): void {
    const container = document.createElement('div');
    container.style.cssText = 'position: fixed; inset: 0; z-index: 99';
    document.body.append(container);
    mapTools.map = QelBasemapAdapter.create({
      container,
      view,
      theme: 'light',
      onReady: () => events.push('ready'),
      onError: ({ message }) => events.push(message),
    });
  },
  changeSource(configuration: OfflineMapConfiguration = qelMeta.offlineMaps) {
    setOfflineState(configuration);
    dispatchEvent(new Event('qel:map-source-changed'));
  },
};
mapTools.changeSource();
export type MapTools = typeof mapTools;
Object.assign(globalThis, { mapTools });
