import type { MapPlanPlacement, MapPlanRevision, MapState } from '../cases/map-records.ts';
import { rotatePoint } from './display-transform.ts';
import type { ShownPlan } from './incident-map-scene.ts';
import type { MapFrame } from './map-frame.ts';
import type { MapScene } from './map-scene.ts';
import type { PixelPoint } from './projection.ts';
import { isDrawnWithoutMap } from './provider-policy.ts';
import { distanceBetween } from './shapes.ts';

/** Where the building plan of a map lies, for the page and for the picture of a locked map. */

type PlanView = Pick<MapState, 'activePlan' | 'planViewEnabled'>;

/** The plan that a workspace shows, whatever the zoom. */
export const shownPlanOf = ({ activePlan, planViewEnabled }: PlanView): MapPlanRevision | null =>
  planViewEnabled ? activePlan : null;

/** The plan if it is drawn at this zoom, else null. */
export const planAtZoom = <Plan extends Pick<MapPlanPlacement, 'minZoom' | 'maxZoom'>>(
  plan: Plan | null,
  zoom: number,
): Plan | null => (plan && zoom >= plan.minZoom && zoom <= plan.maxZoom ? plan : null);

/** While an interior plan is drawn, it hides the basemap, and markers are smaller. */
export const markerViewOn = (drawnPlan: Pick<MapPlanPlacement, 'viewMode'> | null): MapScene['markerView'] =>
  drawnPlan?.viewMode === 'interior' ? 'interior' : 'geographic';

/**
 * Whether somebody has moved the plan to its place over a map, so that its places are places on the map. Of one from
 * before this was recorded, its revisions tell whether it ever lay over the map and has been moved since its import.
 */
export function isAlignedOnMap(
  plan: ShownPlan,
  mapState: Pick<MapState, 'planRevisions' | 'lockedWithoutMap'>,
): boolean {
  if (typeof plan.alignedOnMap === 'boolean') return plan.alignedOnMap;
  const revisions = mapState.planRevisions.filter(({ planId }) => planId === plan.planId);
  const placeOf = ({ centerLat, centerLng, edgeLat, edgeLng }: MapPlanPlacement) =>
    [centerLat, centerLng, edgeLat, edgeLng].join();
  const [imported] = revisions;
  return (
    !isDrawnWithoutMap(mapState) &&
    imported !== undefined &&
    placeOf(imported) !== placeOf(plan) &&
    revisions.some(({ viewMode }) => viewMode === 'geographic')
  );
}

export interface PlacedPlan {
  readonly centre: PixelPoint;
  readonly width: number;
  readonly height: number;
  /** Around the centre, in radians, clockwise. */
  readonly turn: number;
}

/** However far the map is zoomed out, a plan stays visible. */
const SMALLEST_HALF = 24;

/** The image must be drawn unturned: width and height are those of its header, before any EXIF rotation. */
export function planOnScreen(
  plan: MapPlanPlacement & Pick<MapPlanRevision, 'sourceWidthPx' | 'sourceHeightPx'>,
  frame: MapFrame,
): PlacedPlan {
  const [centre, edge] = frame.shapeToScreen([
    { lat: plan.centerLat, lng: plan.centerLng },
    { lat: plan.edgeLat, lng: plan.edgeLng },
  ]) as [PixelPoint, PixelPoint];
  const width = 2 * Math.max(SMALLEST_HALF, distanceBetween(centre, edge));
  return {
    centre,
    width,
    height: (width * plan.sourceHeightPx) / plan.sourceWidthPx,
    turn: Math.atan2(edge.y - centre.y, edge.x - centre.x),
  };
}

/** Whether the plan is drawn at this place of the screen. */
export function isOnPlan(at: PixelPoint, plan: Parameters<typeof planOnScreen>[0], frame: MapFrame): boolean {
  const { centre, width, height, turn } = planOnScreen(plan, frame);
  const { x, y } = rotatePoint(at, centre, -turn);
  return Math.abs(x - centre.x) <= width / 2 && Math.abs(y - centre.y) <= height / 2;
}
