/*
 * Shows the Global Heat Map on one canvas above a basemap layer, and turns wheel, drag and keys
 * into new views. A change of view goes through setView, which stores it in the shared display
 * state and asks for a redraw; draw then moves the basemap, paints the heat and puts the pins on
 * top. init has to run first, because it creates the surface that the frames are measured by. The
 * heat layer is opened and closed separately, and reports when a painting has ended.
 */
import type { GlobalHeatMapItem } from '../../src/shared/cases/map-records.ts';
import { getFittedMapViewForItems } from '../../src/shared/maps/fitted-view.ts';
import { getGlobalHeatPinTitle, partByMap } from '../../src/shared/maps/heat-filter.ts';
import {
  createMapFrame,
  type MapFrame,
  moveView,
  roundZoom,
  zoomTo,
} from '../../src/shared/maps/map-frame.ts';
import { asMapItem } from '../../src/shared/maps/map-items.ts';
import type { MapView, PixelPoint } from '../../src/shared/maps/projection.ts';
import { hasMapData } from '../../src/shared/maps/provider-policy.ts';
import { createBasemapLayer } from '../maps/basemap-layer.ts';
import { drawHeatPins, type HeatPin } from '../maps/drawing/heat.ts';
import { onIconLoaded } from '../maps/drawing/icons.ts';
import { type CanvasSurface, createCanvasSurface } from '../page/canvas-surface.ts';
import { el } from '../page/elements.ts';
import { createEvent } from '../page/event.ts';
import { type Gesture, listenToGestures } from '../page/pointer-gestures.ts';
import { onSessionEnd } from '../page/session.ts';
import { getGlobalHeatFilteredItems, globalHeat } from './heat-data.ts';
import { type HeatLayer, openHeatLayer } from './painted-heat.ts';
import { type HeatPoints, prioritizeGlobalHeatMarkers, projectHeatPoints } from './points.ts';
import { display, drawHeat, onHeatChanged } from './state.ts';

let surface: CanvasSurface;
let heat: HeatLayer | undefined;
/**
 * The projected points of the last items, kept because projecting doesn't depend on the view.
 */
let plotted: { readonly items: readonly GlobalHeatMapItem[]; readonly points: HeatPoints } | undefined;

const basemap = createBasemapLayer({
  container: 'ghm-tile-layer',
  name: 'Global Heat Map',
  changed: drawHeat,
});
export const describeBasemapFault = basemap.describeFault;

/** The hotspots of the painted heat, whose number depends on the zoom. */
interface Hotspots {
  readonly count: number;
  readonly zoom: number;
}

/**
 * Undefined before the first painting and after closing, 'failed' after a failure, otherwise the
 * last count.
 */
let hotspots: Hotspots | 'failed' | undefined;
const paintingEnded = createEvent();
/** Runs when the heat has been painted, or could not be. */
export const onPaintingEnded = paintingEnded.on;
/** Undefined until the heat has been painted. */
export const countedHotspots = (): typeof hotspots => hotspots;

const canvas = () => el<HTMLCanvasElement>('ghm-heat-layer');
export const redrawHeat = (): void => surface.redraw();

export const qelHeatCanvas = Object.freeze({
  init(): void {
    surface = createCanvasSurface(canvas(), { draw });
    onSessionEnd(closeHeatMap);
    onHeatChanged(redrawHeat);
    onIconLoaded(redrawHeat);
    // Text drawn before its font has loaded stays in the fallback font until the canvas is drawn
    // again.
    document.fonts.addEventListener('loadingdone', redrawHeat);
    listenToGestures(canvas(), {
      // Only the main button drags.
      press: (at, { button }) => (button === 0 ? dragMap(at) : undefined),
      wheel: zoomHeat,
    });
    canvas().addEventListener('keydown', (event) => {
      const answer = KEYS[event.key];
      // Combinations such as Ctrl and + are left to the browser. Shift isn't tested, as many
      // keyboards need it for +.
      if (!answer || event.ctrlKey || event.altKey || event.metaKey) return;
      event.preventDefault();
      answer();
    });
  },
});

export function openHeatMap(isWanted: () => boolean): void {
  startPainting();
  void basemap.open(() => currentFrame().view, isWanted);
}

/** Starts anew after a failure. */
export function startPainting(): void {
  // A failed layer is still held in `heat`, so it has to be closed first; otherwise the assignment
  // below would keep it. While a layer works, calling this again changes nothing.
  if (hotspots === 'failed') stopPainting();
  heat ??= openHeatLayer({
    painted({ hotspots: count, request }) {
      // The zoom comes from the request, because the user may have zoomed on while the heat was
      // being painted.
      endPainting({ count, zoom: Math.round(request.view.zoom) });
      redrawHeat();
    },
    failed: () => endPainting('failed'),
  });
}

function endPainting(outcome: typeof hotspots): void {
  hotspots = outcome;
  paintingEnded.emit();
}

/**
 * Listeners of onPaintingEnded are told as well, so that they can drop the old count.
 */
function stopPainting(): void {
  heat?.close();
  heat = undefined;
  endPainting(undefined);
}

export function closeHeatMap(): void {
  stopPainting();
  plotted = undefined;
  basemap.close();
}

/** What the map shows. Until the user has moved it, that is all items of all cases. */
export function currentFrame(): MapFrame {
  // The items only matter for the first view, so they aren't sorted out again once a view is
  // stored.
  const { placed: items } = partByMap(display.view ? [] : globalHeat.items, hasMapData());
  const view = display.view ?? fittedView(items);
  if (items.length && surface.width) display.view = view; // A canvas that was never shown has no size to fit them into.
  return createMapFrame(view, surface);
}

const fittedView = (items: readonly GlobalHeatMapItem[]): MapView =>
  getFittedMapViewForItems(
    items.map(({ lat, lng }) => asMapItem({ lat, lng })),
    surface,
  );

/**
 * The view is replaced, never changed in place.
 */
function setView(view: MapView): void {
  display.view = view;
  redrawHeat();
}

/**
 * Fits the items that pass the filters, whereas the first view in currentFrame fits the items of
 * all cases.
 */
export const globalHeatFitAll = (): void => setView(fittedView(getGlobalHeatFilteredItems()));

/** Zooms by levels, or parts of one. The point of the map under `at` stays there. */
export function zoomHeat(levels: number, at?: PixelPoint): void {
  // The rounding applies to the new zoom as a whole, not to the step.
  const frame = currentFrame();
  setView(zoomTo(frame, roundZoom(frame.view.zoom + levels), at));
}

const KEY_STEP = 80;
/**
 * Returns a function, so the frame is read at the key press. When this table is built, the surface
 * doesn't exist yet.
 */
const pan = (x: number, y: number) => () =>
  setView(moveView(currentFrame().view, { x: x * KEY_STEP, y: y * KEY_STEP }));

const KEYS: Readonly<Record<string, () => void>> = {
  ArrowLeft: pan(1, 0),
  ArrowRight: pan(-1, 0),
  ArrowUp: pan(0, 1),
  ArrowDown: pan(0, -1),
  '+': () => zoomHeat(1),
  '-': () => zoomHeat(-1),
};

/**
 * Adds the dragging mark to the basemap's own gesture. The mark is removed before that gesture's
 * end runs, if it has one.
 */
function dragMap(start: PixelPoint): Gesture {
  const drag = basemap.drag(start, () => currentFrame().view, setView);
  canvas().dataset.dragging = 'true';
  return {
    ...drag,
    end(at) {
      delete canvas().dataset.dragging;
      drag.end?.(at);
    },
  };
}

function draw(painter: CanvasRenderingContext2D): undefined {
  const frame = currentFrame();
  // Comes before the check for items, so that the basemap follows the view also when no heat is
  // left to draw.
  basemap.move(frame.view);
  const items = getGlobalHeatFilteredItems();
  if (!items.length) return;
  // Compares the arrays themselves, not their contents: another array means projecting anew.
  if (plotted?.items !== items) plotted = { items, points: projectHeatPoints(items) };
  const { points } = plotted;
  const { width, height, view } = frame;
  const { radius, intensity, showPins, showLabels } = display;
  // The display state holds the intensity in percent, so 60 becomes 0.6.
  heat?.draw(painter, points, { view, width, height, radius, intensity: intensity / 100 });
  if (!showPins && !showLabels) return;
  // The indexes refer to the points, which stand in the same order as the items they were
  // projected from.
  const pins = prioritizeGlobalHeatMarkers(points, frame).map((index) =>
    pinOf(items[index] as GlobalHeatMapItem, points.weight[index] as number),
  );
  drawHeatPins(painter, { frame, pins, showPins, showLabels });
}

/** Kept from frame to frame, as the texts that were laid out for a pin are. */
const pins = new WeakMap<GlobalHeatMapItem, HeatPin>();

/**
 * The items are weak keys, so a pin can go as soon as nothing else holds its item.
 */
function pinOf(item: GlobalHeatMapItem, weight: number): HeatPin {
  const { id, lat, lng, iconKey, iconSize } = item;
  const label = getGlobalHeatPinTitle(item);
  const pin = pins.get(item) ?? { ...asMapItem({ lat, lng, label, iconKey }, id), iconSize, weight };
  pins.set(item, pin);
  return pin;
}
