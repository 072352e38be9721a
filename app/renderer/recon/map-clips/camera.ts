import { planAtZoom } from '../../../src/shared/maps/building-plan.ts';
import { getFittedMapViewForItems, getMapBoundsForItems } from '../../../src/shared/maps/fitted-view.ts';
import type { IncidentMapScene } from '../../../src/shared/maps/incident-map-scene.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM } from '../../../src/shared/maps/projection.ts';

type Scene = Pick<IncidentMapScene, 'items' | 'lockedView' | 'buildingPlan'>;
interface Size {
  readonly width: number;
  readonly height: number;
}

/** Whether the map was locked with its building plan alone, without the map under it. */
export const isInteriorScene = ({ buildingPlan, lockedView }: Scene): boolean =>
  planAtZoom(buildingPlan, lockedView.zoom)?.viewMode === 'interior';

/** The usual fit counts on a larger canvas than a pane is, so it gets one of four times the size: two zoom levels. */
function fitItems({ items }: Scene, { width, height }: Size): MapView {
  const { lat, lng, zoom } = getFittedMapViewForItems(items, { width: 4 * width, height: 4 * height });
  return { lat, lng, zoom: zoom - 2 };
}

/** The view that shows the whole scene in a pane of this size, and no larger than the map was locked. */
export function wholeSceneView(scene: Scene, pane: Size): MapView {
  const { lat, lng, zoom, width, height } = scene.lockedView;
  if (!isInteriorScene(scene) && getMapBoundsForItems(scene.items)) {
    const fitted = fitItems(scene, pane);
    return { ...fitted, zoom: Math.max(MIN_ZOOM, Math.min(fitted.zoom, zoom)) };
  }
  const share = Math.min(1, pane.width / width, pane.height / height);
  return { lat, lng, zoom: Math.max(MIN_ZOOM, zoom + Math.log2(share || 1)) };
}

/** A plan that is shown alone has limits of its own. It can always be seen as a whole. */
export function zoomLimits(scene: Scene, pane: Size): { readonly min: number; readonly max: number } {
  const { buildingPlan: plan } = scene;
  return plan && isInteriorScene(scene)
    ? { min: Math.min(plan.minZoom, wholeSceneView(scene, pane).zoom), max: plan.maxZoom }
    : { min: MIN_ZOOM, max: MAX_ZOOM };
}
