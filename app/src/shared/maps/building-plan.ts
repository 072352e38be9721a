import type { MapPlanPlacement, MapPlanRevision, MapState } from '../cases/map-records.ts';
import type { MapFrame } from './map-frame.ts';
import type { MapScene } from './map-scene.ts';
import type { PixelPoint } from './projection.ts';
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
