import type { MapItem, MapPlanRevision, MapPoint } from '../../src/shared/cases/map-records.ts';
import {
  fittingZoomOf,
  isAlignedOnMap,
  isOnPlan,
  markerViewOn,
} from '../../src/shared/maps/building-plan.ts';
import { getFittedMapViewForItems } from '../../src/shared/maps/fitted-view.ts';
import { findMapInteractiveItemAtPoint } from '../../src/shared/maps/hit-test.ts';
import { findLabelAt, type ShownMapLabel } from '../../src/shared/maps/label-layout.ts';
import { createMapFrame, type MapFrame, roundZoom } from '../../src/shared/maps/map-frame.ts';
import type { MapScene } from '../../src/shared/maps/map-scene.ts';
import type { MapView, PixelPoint } from '../../src/shared/maps/projection.ts';
import { selectMapDataset } from '../../src/shared/maps/provider-policy.ts';
import { type CanvasSurface, createCanvasSurface } from '../page/canvas-surface.ts';
import { el } from '../page/elements.ts';
import type { Gesture } from '../page/pointer-gestures.ts';
import { createBasemapLayer } from './basemap-layer.ts';
import { draftedDetails } from './drafts.ts';
import { onIconLoaded } from './drawing/icons.ts';
import { createScenePainter } from './drawing/scene-painter.ts';
import { mapItems } from './items.ts';
import { drawPlan, drawPlanHandles } from './plan/draw-plan.ts';
import { dropPlanImage, onPlanImage } from './plan/plan-image.ts';
import { drawnPlan, isPlanMovable, isPlanViewEnabled, renderedPlan, uprightPlan } from './plan/shown-plan.ts';
import { movePins } from './playback.ts';
import { drawMap, isEditable, maps, openBundle } from './state.ts';

let surface: CanvasSurface;
const drawScene = createScenePainter();
let labels: readonly ShownMapLabel[] = [];
export const basemap = createBasemapLayer({
  container: 'maps-tile-layer',
  name: 'Incident Map',
  changed: drawMap,
});

/** Prepares the canvas of the Incident Map. */
export function openMapCanvas(): void {
  surface = createCanvasSurface(el<HTMLCanvasElement>('maps-items'), { draw });
  onIconLoaded(redrawCanvas);
  onPlanImage(redrawCanvas);
  document.fonts.addEventListener('loadingdone', redrawCanvas);
}

/** Draws the map in the next frame, and nothing else of the page: for what changes in each frame. */
export const redrawCanvas = (): void => surface.redraw();

/** The view of the shown map: the user's last one, or else the one that shows all items. */
export function currentView(): MapView {
  if (maps.planFocus) return maps.planFocus.view;
  const id = openBundle()?.mapWorkspace.id ?? '';
  const view = maps.views.get(id) ?? getFittedMapViewForItems(mapItems(), surface, closestZoomInside());
  if (surface.width) maps.views.set(id, view); // A canvas that was never shown has no size to fit the items into.
  return view;
}

/** The plan on which its user has last zoomed. Without it, or on another one, another zoom was right. */
let zoomedOn: string | undefined;

export function setMapView(view: MapView): void {
  if (view.zoom !== currentView().zoom) zoomedOn = shownPlan()?.planId;
  if (maps.planFocus) maps.planFocus = { ...maps.planFocus, view };
  else maps.views.set(openBundle()?.mapWorkspace.id ?? '', view);
  redrawCanvas();
}

const shownPlan = (): MapPlanRevision | null => (isPlanViewEnabled() ? renderedPlan() : null);

/**
 * Shows these items as large as they fit, but no larger than the plan on which they may lie is drawn. With `staysClose`, a
 * user who has zoomed in farther on an interior plan keeps that zoom.
 */
export function fitMapItems(items: readonly MapItem[], { staysClose = false } = {}): void {
  const isOwnZoom = staysClose && zoomedOn !== undefined && zoomedOn === shownPlan()?.planId;
  const ownZoom = isOwnZoom ? currentView().zoom : 0;
  const maxZoom = closestZoomInside(ownZoom) ?? shownPlan()?.maxZoom;
  const view = getFittedMapViewForItems(items, surface, maxZoom);
  setMapView(view);
  if (view.zoom !== ownZoom) zoomedOn = undefined;
}

/**
 * Returns the closest zoom for items on a plan without a map around it, or `zoom` if that is closer; undefined without such
 * a plan. At most, the plan becomes twice as large as it fits: farther in, its user would no longer know the room.
 */
function closestZoomInside(zoom = 0): number | undefined {
  const plan = shownPlan();
  if (!plan || (plan.viewMode !== 'interior' && hasMapAround(plan))) return undefined;
  const { width, height } = surface;
  const fitting = fittingZoomOf(plan, { width, height, upright: uprightPlan() });
  const closest = Math.max(zoom, roundZoom(fitting + 1));
  // Shown alone, the plan is drawn at every zoom.
  return maps.planFocus ? closest : Math.min(plan.maxZoom, Math.max(plan.minZoom, closest));
}

/** Whether there is map data for the plan's place, as close as the plan is drawn. */
const hasMapAround = ({ centerLat: lat, centerLng: lng, maxZoom: zoom }: MapPlanRevision): boolean =>
  !selectMapDataset({ lat, lng, zoom }).unavailable;

export const currentFrame = (): MapFrame => createMapFrame(currentView(), surface, uprightPlan());

export function currentScene(): MapScene {
  const frame = currentFrame();
  return {
    frame,
    items: mapItems(),
    markerView: markerViewOn(drawnPlan(frame.view.zoom)),
    positions: maps.positions,
    selectedId: maps.selectedItemId,
  };
}

const isPlanAlone = (plan: MapPlanRevision | null): boolean =>
  maps.planFocus !== null || plan?.viewMode === 'interior';

/** Whether the user sees a map under this point. A building plan that is shown alone hides it. */
export function isMapSeenAt(point: MapPoint): boolean {
  const view = currentView();
  const hasMap = !isPlanAlone(drawnPlan(view.zoom)) && !selectMapDataset(view).unavailable;
  return hasMap && basemap.showsMapAt(point);
}

/** Whether what is drawn here now has a place on the map. On a building plan, it has one if the plan has. */
export function isPlaceOnMap(point: MapPoint): boolean {
  const frame = currentFrame();
  const [plan, bundle] = [drawnPlan(frame.view.zoom), openBundle()];
  if (plan && bundle && isAlignedOnMap(plan, bundle.mapState)) return true;
  return !(plan && isOnPlan(frame.toScreen(point), plan, frame)) && isMapSeenAt(point);
}

/** The item that a press here means. */
export const itemAt = (at: PixelPoint): MapItem | undefined =>
  findMapInteractiveItemAtPoint(at, currentScene(), findLabelAt(at, labels));

function draw(painter: CanvasRenderingContext2D): boolean {
  if (!openBundle()?.mapState.activePlan) dropPlanImage();
  if (!openBundle()) return false;
  const isPlaying = movePins();
  const scene = currentScene();
  const { frame } = scene;
  const plan = drawnPlan(frame.view.zoom);
  const isAlone = isPlanAlone(plan);
  el('maps-canvas').classList.toggle('is-interior-plan', isAlone);
  if (!isAlone) basemap.move(frame.view);
  // A plan that is shown alone is opaque, as in the picture of a locked map.
  if (plan) drawPlan(painter, plan, frame, isAlone ? 1 : plan.opacity);
  labels = drawScene(painter, scene, {
    previews: maps.drawing && isEditable() ? [...maps.unstored, maps.drawing] : [...maps.unstored],
    hasHandles: maps.mode === 'select' && isEditable(),
    changing: new Set([...maps.changing.keys(), ...draftedDetails().map(([id]) => id)]),
  });
  if (plan && isPlanMovable()) drawPlanHandles(painter, plan, frame);
  return isPlaying;
}

/** The map follows the pointer until its release. */
export const dragMap = (start: PixelPoint): Gesture => basemap.drag(start, currentView, setMapView);
