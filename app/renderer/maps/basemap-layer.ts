import { messageOf } from '../../src/shared/errors.ts';
import type { MapView } from '../../src/shared/maps/projection.ts';
import { type BasemapHandle, QelBasemapAdapter } from './basemap.ts';
import { basemapRuntime, loadBasemapRuntime } from './basemap-runtime.ts';
import { drawMap } from './state.ts';

const SLOW_FRAME_MS = 50;
/** A single slow frame may only mean that a part of the map has arrived. */
const SLOW_FRAMES = 3;

let basemap: BasemapHandle | undefined;
let drawnView: MapView | undefined;
let hasFailed = false;
let slowFrames = 0;

/** Draws the basemap under the items as soon as the map renderer has loaded. `isWanted` is asked when it has. */
export async function openBasemap(view: () => MapView, isWanted: () => boolean): Promise<void> {
  await loadBasemapRuntime();
  if (basemap || !isWanted()) return;
  hasFailed = !basemapRuntime();
  try {
    if (!hasFailed) basemap = createBasemap(view());
  } catch (error) {
    fail(error);
  }
  drawMap();
}

const createBasemap = (view: MapView): BasemapHandle =>
  QelBasemapAdapter.create({
    container: 'maps-tile-layer',
    view,
    theme: 'light',
    onReady() {
      hasFailed = false;
      drawMap();
    },
    onError(error) {
      fail(error);
      drawMap();
    },
  });

function fail(error: unknown): void {
  hasFailed = true;
  const code = /^QEL_MAP_[A-Z\d_]+$/.exec(messageOf(error))?.[0] ?? 'QEL_MAP_RENDER_ERROR';
  console.warn('[QEL Maps] Incident Map failed.', { code });
}

/** Releases the graphics memory that only a shown map needs. */
export function closeBasemap(): void {
  basemap?.destroy();
  basemap = undefined;
  drawnView = undefined;
}

/** To be called in each frame, just before the items are drawn. */
export function moveBasemap(view: MapView): void {
  if (!basemap || view === drawnView) return;
  drawnView = view;
  basemap.setView(view);
  const start = performance.now();
  requestAnimationFrame(() => {
    slowFrames = performance.now() - start > SLOW_FRAME_MS ? slowFrames + 1 : 0;
  });
}

/** Whether the basemap can't be drawn in each frame, as on a computer without a graphics card. */
export const isBasemapSlow = (): boolean => slowFrames >= SLOW_FRAMES;

/** Whether some of the map's data couldn't be loaded or drawn. */
export const hasBasemapFailed = (): boolean => hasFailed;
