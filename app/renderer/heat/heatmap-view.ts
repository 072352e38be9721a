/*
 * Brings the heat map to life as a view: lists the modules it needs, reloads the points on entry
 * and on request, and shows when loading or painting failed. Both ways of reloading end in
 * `drawHeat`, whose listeners then draw from the shared `globalHeat`.
 */
import { loadBasemapRuntime } from '../maps/basemap-runtime.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageModule } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import type { ViewEntry } from '../page/view-work.ts';
import { MAY_BE_FORBIDDEN } from '../page/worker-address.ts';
import {
  closeHeatMap,
  countedHotspots,
  globalHeatFitAll,
  onPaintingEnded,
  openHeatMap,
  qelHeatCanvas,
  startPainting,
  zoomHeat,
} from './canvas.ts';
import { qelHeatExport } from './export-pdf.ts';
import { ensureGlobalHeatData, globalHeat, qelHeatData } from './heat-data.ts';
import { qelHeatPinTypes } from './pin-types.ts';
import { qelHeatSidebar } from './sidebar.ts';
import { drawHeat, onHeatChanged, qelHeatDisplay } from './state.ts';

/** Where incidents gather, over the pins of all cases. */
const qelGlobalHeatmapUi = Object.freeze({
  init(): void {
    onHeatChanged(drawFailure);
    onPaintingEnded(drawFailure);
    onMarkup('data-qel-action', {
      'global-heat-fit': globalHeatFitAll,
      'global-heat-refresh'() {
        startPainting();
        return globalHeatRefresh();
      },
      'ghm-zoom-in': () => zoomHeat(1),
      'ghm-zoom-out': () => zoomHeat(-1),
    });
  },
});

/**
 * The sidebar refills its controls from `globalHeat.filters` and `display` when a session ends, so
 * it stays behind the two modules that reset them.
 */
export const modules: readonly PageModule[] = [
  qelHeatData,
  qelHeatDisplay,
  qelHeatCanvas,
  qelHeatSidebar,
  qelHeatPinTypes,
  qelHeatExport,
  qelGlobalHeatmapUi,
];

export async function enter({ isCurrent }: ViewEntry): Promise<void> {
  void loadBasemapRuntime(); // Meanwhile the points load, which tell the basemap where to start.
  await globalHeatRefresh();
  // Asked only after the wait, since the user may have left the view while the points were
  // loading.
  if (isCurrent()) openHeatMap(isCurrent);
}

export const leave = closeHeatMap;

/**
 * Needs no `finally` to enable the button again, because `ensureGlobalHeatData` resolves after a
 * failed load, too. `drawHeat` then makes `drawFailure` show the error.
 */
async function globalHeatRefresh(): Promise<void> {
  showLoading(true);
  await ensureGlobalHeatData(true);
  showLoading(false);
  keepFocus(el('ghm-refresh')); // It was disabled.
  drawHeat();
}

function showLoading(isLoading: boolean): void {
  const button = el<HTMLButtonElement>('ghm-refresh');
  button.disabled = isLoading;
  button.ariaBusy = String(isLoading);
  el('ghm-loading').hidden = !isLoading;
  // A failed first load leaves `isLoaded` false, so the next try still says "Loading".
  el('ghm-loading-text').textContent = globalHeat.isLoaded
    ? 'Refreshing global heat-map data…'
    : 'Loading global heat-map data…';
}

const UNPAINTED = `The heat could not be painted. ${MAY_BE_FORBIDDEN}`;

/**
 * Runs after loads and after paintings, since either may fail or recover on its own. If both have
 * failed, the load error is the one shown.
 */
function drawFailure(): void {
  const { error } = globalHeat;
  const isUnpainted = countedHotspots() === 'failed';
  el('ghm-failure').hidden = !error && !isUnpainted;
  el('ghm-failure-text').textContent = error
    ? formatActionError('Loading the heat-map data', error)
    : UNPAINTED;
}
