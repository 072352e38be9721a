import type { MapItem } from '../../src/shared/cases/map-records.ts';
import { getFittedMapViewForItems } from '../../src/shared/maps/fitted-view.ts';
import { createMapFrame, type MapFrame, moveView, zoomAbout } from '../../src/shared/maps/map-frame.ts';
import type { MapScene } from '../../src/shared/maps/map-scene.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM, type PixelPoint } from '../../src/shared/maps/projection.ts';
import { type CanvasSurface, createCanvasSurface } from '../page/canvas-surface.ts';
import { el } from '../page/elements.ts';
import type { Gesture } from '../page/pointer-gestures.ts';
import { isBasemapSlow, moveBasemap } from './basemap-layer.ts';
import { draftedDetails } from './drafts.ts';
import { onIconLoaded } from './drawing/icons.ts';
import { createScenePainter } from './drawing/scene-painter.ts';
import { mapItems } from './items.ts';
import { isEditable, maps, openBundle } from './state.ts';

let surface: CanvasSurface;
const drawScene = createScenePainter();

/** Prepares the canvas of the Incident Map. */
export function openMapCanvas(): void {
  surface = createCanvasSurface(el<HTMLCanvasElement>('maps-items'), { draw });
  onIconLoaded(redrawCanvas);
  document.fonts.addEventListener('loadingdone', redrawCanvas);
}

/** Draws the map in the next frame, and nothing else of the page: for what changes in each frame. */
export const redrawCanvas = (): void => surface.redraw();

/** The view of the shown map: the user's last one, or else the one that shows all items. */
export function currentView(): MapView {
  const id = openBundle()?.mapWorkspace.id ?? '';
  const view = maps.views.get(id) ?? getFittedMapViewForItems(mapItems(), surface);
  if (surface.width) maps.views.set(id, view); // A canvas that was never shown has no size to fit the items into.
  return view;
}

export function setMapView(view: MapView): void {
  maps.views.set(openBundle()?.mapWorkspace.id ?? '', view);
  redrawCanvas();
}

export const fitMapItems = (items: readonly MapItem[]): void =>
  setMapView(getFittedMapViewForItems(items, surface));

/** Zooms by levels, or parts of one. The point of the map under `at` stays there. */
export function zoomMap(
  levels: number,
  at: PixelPoint = { x: surface.width / 2, y: surface.height / 2 },
): void {
  const frame = currentFrame();
  const wanted = Math.round((frame.view.zoom + levels) * 1000) / 1000;
  const zoom = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, wanted));
  if (zoom !== frame.view.zoom) setMapView(zoomAbout(frame, at, zoom));
}

export const currentFrame = (): MapFrame => createMapFrame(currentView(), surface, maps.uprightPlan);

export function currentScene(): MapScene {
  const frame = currentFrame();
  return {
    frame,
    items: mapItems(),
    markerView: isOnInteriorPlan(frame.view) ? 'interior' : 'geographic',
    positions: maps.positions,
    selectedId: maps.selectedItemId,
  };
}

function isOnInteriorPlan({ zoom }: MapView): boolean {
  const { activePlan, planViewEnabled } = openBundle()?.mapState ?? {};
  if (!activePlan || !planViewEnabled || activePlan.viewMode !== 'interior') return false;
  return zoom >= activePlan.minZoom && zoom <= activePlan.maxZoom;
}

function draw(painter: CanvasRenderingContext2D): undefined {
  if (!openBundle()) return;
  const scene = currentScene();
  moveBasemap(scene.frame.view);
  drawScene(painter, scene, {
    previews: maps.drawing ? [...maps.unstored, maps.drawing] : [...maps.unstored],
    hasHandles: maps.mode === 'select' && isEditable(),
    changing: new Set([...maps.changing.keys(), ...draftedDetails().map(([id]) => id)]),
  });
}

/** The map follows the pointer until its release. */
export function dragMap(start: PixelPoint): Gesture {
  const layers = el('maps-layers');
  /** Where the pointer was when the map was drawn last, and where it is now. */
  let [drawn, now] = [start, start];
  function show(): void {
    layers.style.translate = '';
    setMapView(moveView(currentView(), { x: now.x - drawn.x, y: now.y - drawn.y }));
    drawn = now;
  }
  return {
    move(at) {
      now = at;
      if (!isBasemapSlow()) return show();
      // Drawing such a basemap anew in each frame would stutter, so the picture moves as a whole until the release.
      layers.style.translate = `${Math.round(at.x - drawn.x)}px ${Math.round(at.y - drawn.y)}px`;
    },
    end: show,
  };
}
