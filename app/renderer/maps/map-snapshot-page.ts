/*
 * Starts the drawing of a snapshot page and reports the outcome through global flags. The overlays
 * start at once, while the basemap waits for its runtime to announce itself by an event. The page
 * is ready only when the basemap has reported ready and both overlays are drawn.
 */
import { messageOf } from '../../src/shared/errors.ts';
import { installMapFetch } from '../../src/shared/maps/map-fetch.ts';
import { QelBasemapAdapter } from './basemap.ts';
import { loadBasemapRuntime } from './basemap-runtime.ts';
import { drawHeatPicture } from './heat-picture.ts';
import { drawLockedMap } from './locked-map.ts';

/** Draws the map of a page that the host takes a picture of, and tells the host when it is there. */

declare global {
  var __qelMapExportExpected: boolean;
  var __qelMapExportReady: boolean;
  /** The first failure, or ''. */
  var __qelMapExportError: string;
}

globalThis.__qelMapExportExpected = true;
globalThis.__qelMapExportReady = false;
globalThis.__qelMapExportError = '';

const fail = (error: unknown): void => {
  // Keeps the first failure, as later ones are often its consequences. An error without a message
  // still leaves a code.
  globalThis.__qelMapExportError ||= messageOf(error) || 'QEL_MAP_RENDER_ERROR';
};

const succeed = (): void => {
  globalThis.__qelMapExportReady = true;
};

function drawBasemap(): void {
  // Options that cannot be parsed throw here and are reported like a failure of the map itself.
  try {
    QelBasemapAdapter.create({
      ...JSON.parse(document.getElementById('qel-map-snapshot-options')?.textContent ?? ''),
      onReady: () => void layers.then(succeed, fail),
      onError: ({ message }) => fail(message),
    });
  } catch (error) {
    fail(error);
  }
}

installMapFetch();
const layers = Promise.all([drawLockedMap(), drawHeatPicture()]);
// Both listeners are added before the runtime starts to load, so that neither event can be missed.
addEventListener('qel-basemap-ready', drawBasemap);
addEventListener('qel-basemap-error', ({ detail }) => fail(`QEL_MAP_RUNTIME_UNAVAILABLE: ${detail}`));
void loadBasemapRuntime();
