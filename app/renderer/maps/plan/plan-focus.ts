import type { MapPlanRevision } from '../../../src/shared/cases/map-records.ts';
import { planOnScreen } from '../../../src/shared/maps/building-plan.ts';
import { type MapFrame, moveView, roundZoom, zoomTo } from '../../../src/shared/maps/map-frame.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM, type PixelPoint } from '../../../src/shared/maps/projection.ts';
import { distanceBetween } from '../../../src/shared/maps/shapes.ts';
import { el } from '../../page/elements.ts';
import { currentFrame, currentView, redrawCanvas, setMapView } from '../canvas.ts';
import { drawMap, maps } from '../state.ts';
import { centreOf, edgeOf, isPlanViewEnabled, renderedPlan } from './shown-plan.ts';

/** The plan shown alone, upright and as large as its image allows, and the way there by zooming in. */

const FOCUS_MAX_ZOOM = 24;
const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));

/** Zooms by levels, or parts of one. The point of the map under `at` stays there. */
export function zoomMap(levels: number, at?: PixelPoint): void {
  const frame = currentFrame();
  const { zoom } = frame.view;
  const wanted = roundZoom(zoom + levels);
  const plan = renderedPlan();
  if (maps.planFocus && levels < 0 && wanted < maps.planFocus.baseZoom) {
    leavePlanFocus();
    return;
  }
  if (
    !maps.planFocus &&
    levels > 0 &&
    plan &&
    zoom >= plan.maxZoom &&
    isInView(plan, frame) &&
    enterPlanFocus()
  )
    return;
  const limit = maps.planFocus && plan ? focusZoomLimit(plan, frame) : MAX_ZOOM;
  setMapView(zoomTo(frame, wanted, at, limit));
}

/** One level beyond the image's own resolution. */
export function focusZoomLimit(plan: MapPlanRevision, frame: MapFrame): number {
  const pixelsPerPoint = Math.max(1, plan.sourceWidthPx / planOnScreen(plan, frame).width);
  return clamp(Math.ceil(frame.view.zoom + Math.log2(pixelsPerPoint) + 1), MAX_ZOOM + 1, FOCUS_MAX_ZOOM);
}

/** Returns whether the plan can be shown alone. */
export function enterPlanFocus(): boolean {
  const plan = renderedPlan();
  if (!plan || !isPlanViewEnabled()) return false;
  const { zoom } = currentView();
  const view = fittedView(plan, 0.96, FOCUS_MAX_ZOOM);
  maps.planFocus = { view, baseZoom: Math.min(zoom, view.zoom) };
  drawMap();
  return true;
}

/** The map returns to where it was. */
export function leavePlanFocus(): void {
  maps.planFocus = null;
  drawMap();
}

/** Goes on at the same place of the map as it lies, where it can be locked: as close as the plan is drawn there. */
export function leavePlanFocusHere(): void {
  const { zoom, ...centre } = currentView();
  const plan = renderedPlan();
  leavePlanFocus();
  setMapView({ ...centre, zoom: clamp(zoom, plan?.minZoom ?? MIN_ZOOM, plan?.maxZoom ?? MAX_ZOOM) });
}

/** Shows the whole plan, as large as it fits. */
export function fitPlan(): void {
  const plan = renderedPlan();
  if (!plan) return;
  setMapView(fittedView(plan, 0.9, MAX_ZOOM));
  redrawCanvas();
}

function fittedView(plan: MapPlanRevision, share: number, maxZoom: number): MapView {
  const frame = currentFrame();
  // However small it is drawn: a plan that is zoomed out stays visible.
  const width = Math.max(
    1,
    2 * distanceBetween(frame.toScreen(centreOf(plan)), frame.toScreen(edgeOf(plan))),
  );
  const aspect = plan.sourceWidthPx / plan.sourceHeightPx;
  const room = roomBesideSettings(frame.width);
  const target = share * Math.min(room, frame.height * aspect);
  const zoom = clamp(frame.view.zoom + Math.log2(target / width), MIN_ZOOM, maxZoom);
  return moveView({ ...centreOf(plan), zoom }, { x: (room - frame.width) / 2, y: 0 });
}

const SMALLEST_ROOM = 240;
const HANDLE_ROOM = 16;

/** The settings would hide the handle at the plan's right side. */
function roomBesideSettings(width: number): number {
  const settings = el('maps-plan-popover');
  const room = settings.offsetLeft - HANDLE_ROOM;
  return settings.hidden || room < SMALLEST_ROOM ? width : room;
}

/** Whether any of the plan lies on the canvas: no side of either rectangle separates the two. */
function isInView(plan: MapPlanRevision, frame: MapFrame): boolean {
  const { centre, width, height, turn } = planOnScreen(plan, frame);
  const [cosine, sine] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  const [dx, dy] = [centre.x - frame.width / 2, centre.y - frame.height / 2];
  const along = Math.abs(dx * Math.cos(turn) + dy * Math.sin(turn));
  const across = Math.abs(dy * Math.cos(turn) - dx * Math.sin(turn));
  return (
    2 * Math.abs(dx) <= frame.width + width * cosine + height * sine &&
    2 * Math.abs(dy) <= frame.height + width * sine + height * cosine &&
    2 * along <= width + frame.width * cosine + frame.height * sine &&
    2 * across <= height + frame.width * sine + frame.height * cosine
  );
}
