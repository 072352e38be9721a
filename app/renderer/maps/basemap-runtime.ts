import { messageOf } from '../../src/shared/errors.ts';
import { workerAddress } from '../page/worker-address.ts';

type Renderer = typeof import('./runtime/map-renderer.ts');
type StyleLayers = typeof import('./runtime/protomaps-style-layers.ts');
export type BasemapRuntime = Renderer & StyleLayers;

declare global {
  interface WindowEventMap {
    /** The renderer has loaded, and basemaps can be created. */
    'qel-basemap-ready': Event;
    'qel-basemap-error': CustomEvent<string>;
  }
}

let runtime: BasemapRuntime | undefined;
let loading: Promise<void> | undefined;

/** Undefined until `loadBasemapRuntime` has ended. */
export const basemapRuntime = (): BasemapRuntime | undefined => runtime;

/**
 * Loads the map renderer, which a view does when it is first entered. The events `qel-basemap-ready` and
 * `qel-basemap-error` tell how it went; after a failure, the next call tries again.
 */
export function loadBasemapRuntime(): Promise<void> {
  loading ??= load().catch((error) => {
    loading = undefined;
    dispatchEvent(new CustomEvent('qel-basemap-error', { detail: messageOf(error) }));
  });
  return loading;
}

async function load(): Promise<void> {
  const addressOf = (name: string) => new URL(`map-runtime/${name}`, document.baseURI).href;
  const [renderer, styleLayers, worker] = await Promise.all([
    import(addressOf('map-renderer.js')) as Promise<Renderer>,
    import(addressOf('protomaps-style-layers.js')) as Promise<StyleLayers>,
    workerAddress('map-runtime/map-worker.js'),
  ]);
  renderer.setWorkerUrl(worker);
  runtime = { ...renderer, ...styleLayers };
  dispatchEvent(new Event('qel-basemap-ready'));
}
