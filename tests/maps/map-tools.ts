import { QelBasemapAdapter } from '../../app/renderer/maps/basemap.ts';
import { loadBasemapRuntime } from '../../app/renderer/maps/basemap-runtime.ts';
import type { HostMeta } from '../../app/src/shared/host-meta.ts';
import { setOfflineState } from '../../app/src/shared/maps/provider-policy.ts';

declare const qelMeta: HostMeta;

setOfflineState(qelMeta.offlineMaps);

/** The map modules, for tests in the real window before a view uses them. */
const mapTools = { QelBasemapAdapter, loadBasemapRuntime, setOfflineState };
export type MapTools = typeof mapTools;
Object.assign(globalThis, { mapTools });
