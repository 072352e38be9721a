import type {
  MapItem,
  MapPlanPlacement,
  MapPlanRevision,
  MapPlanState,
  MapState,
} from '../cases/map-records.ts';
import { rotatePoint } from './display-transform.ts';
import { MAP_DEFAULT_VIEW } from './fitted-view.ts';
import type { ShownPlan } from './incident-map-scene.ts';
import { createMapFrame, type MapFrame } from './map-frame.ts';
import type { MapScene } from './map-scene.ts';
import { metersBetweenLatLng, type PixelPoint } from './projection.ts';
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

const centreOf = ({ centerLat, centerLng }: MapPlanPlacement) => ({ lat: centerLat, lng: centerLng });

/** Rounding moves the middle of a map by less. */
const SAME_PLACE_M = 1;
/** The map that each new workspace opens with reaches about so far. */
const OPENING_MAP_M = 2000;

/**
 * Whether the plan lies where every new map opens because nobody has looked for its building: it came in there, and the
 * map has only followed this plan, or one before it.
 */
function isUnfound(
  plan: MapPlanPlacement,
  imported: MapPlanPlacement,
  revisions: readonly MapPlanRevision[],
): boolean {
  const distanceOf = (one: MapPlanPlacement) => metersBetweenLatLng(centreOf(one), MAP_DEFAULT_VIEW);
  return (
    [plan, imported].every((one) => distanceOf(one) < OPENING_MAP_M) &&
    revisions.some((one) => one.predecessorId === null && distanceOf(one) < SAME_PLACE_M)
  );
}

/**
 * Whether somebody has brought the plan to its place over a map, so that its places are places on the map. Who has found
 * the building first may only have to size the plan. Elsewhere it must have been moved, and saved as an overlay: the
 * plan of a flat is sized, too. Of one from before this was recorded, its revisions tell whether it ever lay over the
 * map and has been changed since its import.
 */
export function isAlignedOnMap(
  plan: ShownPlan,
  mapState: Pick<MapState, 'planRevisions' | 'lockedWithoutMap'>,
): boolean {
  const revisions = mapState.planRevisions.filter(
    ({ planId, revisionNumber }) => planId === plan.planId && !(revisionNumber > plan.revisionNumber),
  );
  const [imported] = revisions;
  const mustBeMoved = imported !== undefined && isUnfound(plan, imported, mapState.planRevisions);
  const placeOf = ({ centerLat, centerLng, edgeLat, edgeLng }: MapPlanPlacement) =>
    [centerLat, centerLng, ...(mustBeMoved ? [] : [edgeLat, edgeLng])].join();
  if (typeof plan.alignedOnMap === 'boolean') {
    const wasMovedOverMap = (one: MapPlanPlacement) =>
      one.alignedOnMap && one.viewMode === 'geographic' && imported && placeOf(one) !== placeOf(imported);
    return plan.alignedOnMap && (!mustBeMoved || revisions.some(wasMovedOverMap));
  }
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

/** Closer than any map, so that the smallest room has its real size. */
const CLOSEST_ZOOM = 24;

/** The zoom at which the whole plan just fits into the frame, as it is turned there. */
export function fittingZoomOf(
  plan: Parameters<typeof planOnScreen>[0],
  frame: Pick<MapFrame, 'width' | 'height' | 'upright'>,
): number {
  const closest = createMapFrame({ ...centreOf(plan), zoom: CLOSEST_ZOOM }, frame, frame.upright);
  const { width, height, turn } = planOnScreen(plan, closest);
  const [cosine, sine] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  const share = Math.min(
    frame.width / (width * cosine + height * sine),
    frame.height / (width * sine + height * cosine),
  );
  return CLOSEST_ZOOM + Math.log2(share);
}

/** The plan with what `isAlignedOnMap` says, for records that leave the application. */
export const withAlignment = <Plan extends ShownPlan>(
  plan: Plan,
  mapState: Parameters<typeof isAlignedOnMap>[1],
): Plan => (plan.alignedOnMap ? { ...plan, alignedOnMap: isAlignedOnMap(plan, mapState) } : plan);

type ItemEnds = { readonly [End in 'lat' | 'lng' | 'lat2' | 'lng2']: MapItem[End] | null };

/**
 * The items that lie on the shown plan with all their ends, if the plan is aligned: they have a place on the map, also if
 * they were drawn before.
 */
export function findItemsOnAlignedPlan<Item extends ItemEnds>(
  items: readonly Item[],
  mapState: MapPlanState,
): readonly Item[] {
  const plan = shownPlanOf(mapState);
  if (!plan?.alignedOnMap || !isAlignedOnMap(plan, { ...mapState, lockedWithoutMap: null })) return [];
  const frame = createMapFrame({ ...centreOf(plan), zoom: CLOSEST_ZOOM }, { width: 0, height: 0 });
  const isOn = (lat: number | null, lng: number | null) =>
    lat === null || lng === null || isOnPlan(frame.toScreen({ lat, lng }), plan, frame);
  return items.filter(({ lat, lng, lat2, lng2 }) => isOn(lat, lng) && isOn(lat2, lng2));
}
