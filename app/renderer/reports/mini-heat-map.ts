/*
 * Draws the incidents of a report as heat over a basemap, and copies both into a PNG for the
 * printed report. `showMiniHeatMap` loads the data, picks the items, fits the view to them and
 * then opens the basemap, which loads on its own and may fail without taking the heat away. The
 * module holds one map: items, view, heat painter and notes are shared by all functions, and
 * `closeMiniHeatMap` resets them. `init` must come first, because it creates the surface that the
 * drawing needs.
 */
import type { GlobalHeatMapItem } from '../../src/shared/cases/map-records.ts';
import { messageOf } from '../../src/shared/errors.ts';
import { getMapBoundsForItems } from '../../src/shared/maps/fitted-view.ts';
import { describeLeftOut, partByMap } from '../../src/shared/maps/heat-filter.ts';
import { paintHeat } from '../../src/shared/maps/heat-pixels.ts';
import { type MapView, MIN_ZOOM, normLng, project } from '../../src/shared/maps/projection.ts';
import { hasMapData } from '../../src/shared/maps/provider-policy.ts';
import { ensureGlobalHeatData, globalHeat } from '../heat/heat-data.ts';
import { placeHeatPoints, projectHeatPoints } from '../heat/points.ts';
import { type BasemapHandle, QelBasemapAdapter } from '../maps/basemap.ts';
import { loadBasemapRuntime } from '../maps/basemap-runtime.ts';
import { heatPainter } from '../maps/drawing/heat.ts';
import type { Painter } from '../maps/drawing/texts.ts';
import { type CanvasSurface, createCanvasSurface } from '../page/canvas-surface.ts';
import { el, make } from '../page/elements.ts';

/**
 * Limits both the fitted view and the basemap, so the heat is never placed at a zoom that the
 * basemap can't follow.
 */
const MAX_ZOOM = 16;
/** The share of the map that the incidents cover, so that their heat isn't cut off. */
const COVERED = 0.55;
const EVERYWHERE: MapView = { lat: 20, lng: 0, zoom: MIN_ZOOM };
const HEAT = { radius: 26, intensity: 1 };
/** How long a printed report waits for the basemap. */
const PATIENCE_MS = 8000;
const PRINTED_WIDTH = 2400;

let surface: CanvasSurface;
let basemap: BasemapHandle | undefined;
let items: readonly GlobalHeatMapItem[] = [];
let view = EVERYWHERE;
/**
 * Replaced whenever the items or the size change. The surface and the PNG both call the current
 * one, so they show the same heat.
 */
let drawHeat: (painter: Painter) => void = () => {};
/** What the map lacks: items, or the basemap. */
const note = { leftOut: '', missing: '' };
/** To be called when the basemap is complete, or has failed. */
const waiting: (() => void)[] = [];

/** Where the incidents of the shown cases happened. The map can't be moved. */
export const qelMiniHeatMap = Object.freeze({
  init(): void {
    surface = createCanvasSurface(el<HTMLCanvasElement>('rpt-heat'), {
      draw: (painter) => void drawHeat(painter),
      resized: fitItems,
    });
  },
});

/** Shows the map items of these cases. Resolves when they are drawn; the basemap may follow. */
export async function showMiniHeatMap(caseIds: ReadonlySet<number>, isCurrent: () => boolean): Promise<void> {
  await Promise.all([ensureGlobalHeatData(), loadBasemapRuntime()]);
  // Loading takes time, and another report may have been asked for meanwhile. Without this check,
  // an older call that finishes late would overwrite the newer map.
  if (!isCurrent()) return;
  const isLoaded = !globalHeat.error;
  el('rpt-heatmap').hidden = !isLoaded;
  el('rpt-heat-failure').hidden = isLoaded;
  if (!isLoaded) return;
  // Items without finite coordinates are dropped here and aren't mentioned in the note, which
  // tells only of those that `partByMap` leaves out.
  const { placed, leftOut } = partByMap(
    globalHeat.items.filter(
      ({ caseId, lat, lng }) => caseIds.has(caseId) && Number.isFinite(lat) && Number.isFinite(lng),
    ),
    hasMapData(),
  );
  items = placed;
  note.leftOut = describeLeftOut(leftOut, 'map item');
  drawNote();
  // Has to come before the basemap is opened, since a new basemap starts at the `view` computed
  // here.
  fitItems();
  openBasemap();
}

/** Releases the graphics memory that only a shown map needs. */
export function closeMiniHeatMap(): void {
  basemap?.destroy();
  basemap = undefined;
  items = [];
  drawHeat = () => {};
  surface.redraw();
  Object.assign(note, { leftOut: '', missing: '' });
  drawNote();
  // Releases a capture that is still waiting for the basemap, which would otherwise hang until its
  // time runs out.
  stopWaiting();
}

function fitItems(): void {
  const { width, height } = surface;
  // Without a width there is nothing to fit to, and the shares would be divided by zero. The
  // surface calls this again when its size changes.
  if (!width) return;
  view = fittedView();
  const points = placeHeatPoints(projectHeatPoints(items), { view, width, height });
  drawHeat = heatPainter(paintHeat(points, { width, height, ...HEAT }));
  basemap?.setView(view);
  surface.redraw();
}

function fittedView(): MapView {
  // Each item is passed as a mere pin, so only its own position counts for the bounds.
  const places = items.map(({ lat, lng }) => ({
    type: 'pin' as const,
    lat,
    lng,
    lat2: null,
    lng2: null,
    radiusM: null,
    pathPoints: [],
  }));
  const bounds = getMapBoundsForItems(places);
  if (!bounds) return EVERYWHERE;
  const { minLat, maxLat, minLng, maxLng } = bounds;
  // The width of the world in pixels at zoom 0, against which the spans of the items are measured.
  const world = project(0, 180, 0).x;
  const width = ((maxLng - minLng) / 360) * world;
  const height = project(minLat, 0, 0).y - project(maxLat, 0, 0).y;
  // The larger of the two shares decides, so that the items fit both ways. Items 10 pixels wide at
  // zoom 0 on a surface of 440 give 0.023 / 0.55 = 0.041; log2(1 / 0.041) is about 4.6, rounded
  // down to zoom 4. There they take 160 pixels, about 36%. A single place has share 0, which leads
  // to infinity and so to `MAX_ZOOM`.
  const share = Math.max(width / surface.width, height / surface.height) / COVERED;
  const zoom = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Math.floor(Math.log2(1 / share))));
  return { lat: (minLat + maxLat) / 2, lng: normLng((minLng + maxLng) / 2), zoom };
}

function openBasemap(): void {
  // An open basemap is kept for the next report; `fitItems` has already moved it.
  if (basemap) return;
  tellMissing('');
  try {
    // `preserveDrawingBuffer` keeps the drawn pixels readable after they were shown. Without it,
    // the copy made for the PNG could be blank.
    basemap = QelBasemapAdapter.create({
      container: 'rpt-basemap',
      view,
      theme: 'light',
      maxZoom: MAX_ZOOM,
      preserveDrawingBuffer: true,
      onReady: () => tellMissing(''),
      onIdle: stopWaiting,
      onError: fail,
    });
  } catch (error) {
    fail(error);
  }
}

function fail(error: unknown): void {
  // Only a message that consists entirely of such a code is logged as it is; anything else is
  // replaced by the general code.
  const code = /^QEL_MAP_[A-Z\d_]+$/.exec(messageOf(error))?.[0] ?? 'QEL_MAP_RENDER_ERROR';
  console.warn('[QEL Maps] Report map failed.', { code });
  tellMissing('The report map could not be rendered. The incidents are shown without it.');
  stopWaiting();
}

function stopWaiting(): void {
  // `splice` empties the list before the calls, so each callback runs once. One whose capture has
  // already timed out does nothing, because its race is settled.
  for (const go of waiting.splice(0)) go();
}

function tellMissing(text: string): void {
  note.missing = text;
  drawNote();
}

function drawNote(): void {
  const text = [note.leftOut, note.missing].filter(Boolean).join(' ');
  el('rpt-heat-note').textContent = text;
  el('rpt-heat-note').hidden = !text;
}

/** The map as a PNG, with as much of the basemap as there is after a while. */
export async function captureMiniHeatMap(): Promise<string> {
  // Waits only for a basemap that is still loading. With none, or after a failure, the heat is
  // printed at once without a delay.
  if (basemap && !note.missing && !basemap.loaded()) {
    const isLate = await Promise.race([
      new Promise<boolean>((resolve) => waiting.push(() => resolve(false))),
      new Promise<boolean>((resolve) => setTimeout(resolve, PATIENCE_MS, true)),
    ]);
    if (isLate) tellMissing('The report map did not finish loading.');
  }
  const { width, height } = surface;
  // Everything below is drawn in the surface's own units and enlarged by this factor: a surface of
  // 600 by 300 gives a scale of 4 and a PNG of 2400 by 1200.
  const scale = PRINTED_WIDTH / width;
  const canvas = make('canvas', { width: PRINTED_WIDTH, height: Math.round(scale * height) });
  const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
  painter.scale(scale, scale);
  // A new canvas is transparent, so the background goes first, then the basemap, then the heat;
  // each covers what was drawn before it.
  painter.fillStyle = getComputedStyle(el('rpt-heatmap')).backgroundColor;
  painter.fillRect(0, 0, width, height);
  const ground = basemap?.getCanvas();
  // `drawImage` throws for a canvas without a size, so an empty basemap is left out.
  if (ground?.width) painter.drawImage(ground, 0, 0, width, height);
  drawHeat(painter);
  return canvas.toDataURL('image/png');
}
