import type { MapPlanPlacement } from '../../../src/shared/cases/map-records.ts';
import { isOnPlan } from '../../../src/shared/maps/building-plan.ts';
import { createMapFrame, type MapFrame } from '../../../src/shared/maps/map-frame.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { distanceBetween } from '../../../src/shared/maps/shapes.ts';
import type { Gesture } from '../../page/pointer-gestures.ts';
import { currentFrame, isMapSeenAt } from '../canvas.ts';
import { drawMap, isEditable, maps } from '../state.ts';
import { planHandles } from './draw-plan.ts';
import { centreOf, drawnPlan, edgeOf, isPlanMovable, renderedPlan } from './shown-plan.ts';

const HANDLE_REACH = 14;

/** Shows a change of the building plan, which is stored only when the user saves it. */
export function changePlanDraft(change: Partial<MapPlanPlacement>): void {
  const plan = renderedPlan();
  if (!plan || !isEditable()) return;
  const { planId } = plan;
  const begun = maps.planDraft?.planId === planId ? maps.planDraft.changes : {};
  maps.planDraft = { planId, changes: { ...begun, ...change } };
  drawMap();
}

type Grip = 'center' | 'edge';

/** What a press here would grip of the plan, while it is being set up. */
function findGrip(at: PixelPoint, frame: MapFrame) {
  const plan = isPlanMovable() ? drawnPlan(frame.view.zoom) : null;
  if (!plan) return undefined;
  const handles = planHandles(plan, frame);
  const isOn = (handle: Grip) => distanceBetween(at, handles[handle]) <= HANDLE_REACH;
  if (isOn('center')) return { plan, handles, grip: 'center' as Grip };
  if (isOn('edge')) return { plan, handles, grip: 'edge' as Grip };
  return isOnPlan(at, plan, frame) ? { plan, handles, grip: 'center' as Grip } : undefined;
}

/** Tells what can be done to the plan here. */
export function planHintAt(at: PixelPoint): string | undefined {
  const grip = findGrip(at, currentFrame())?.grip;
  return grip && { center: 'Move building plan', edge: 'Resize and rotate building plan' }[grip];
}

/** Moves, turns or sizes the plan, if it is being set up and lies under the pointer. */
export function dragPlan(start: PixelPoint): Gesture | undefined {
  const frame = currentFrame();
  const found = findGrip(start, frame);
  if (!found) return undefined;
  const { plan, grip, handles } = found;
  const isEdge = grip === 'edge';

  // A plan that is shown upright turns the map with it, but is moved along the map as it lies.
  const lying = createMapFrame(frame.view, frame);
  const alignedOnMap = isMapSeenAt(centreOf(plan));
  const before = maps.planDraft;
  let dragged = before;
  const [lyingCentre, lyingEdge] = [lying.toScreen(centreOf(plan)), lying.toScreen(edgeOf(plan))];
  return {
    move({ x, y }) {
      const dx = Math.min(frame.width, Math.max(0, x)) - start.x;
      const dy = Math.min(frame.height, Math.max(0, y)) - start.y;
      const moved = (at: PixelPoint) => ({ x: at.x + dx, y: at.y + dy });
      const to = isEdge ? frame.toMap(moved(handles.edge)) : lying.toMap(moved(lyingEdge));
      const centre = isEdge ? centreOf(plan) : lying.toMap(moved(lyingCentre));
      changePlanDraft({
        centerLat: centre.lat,
        centerLng: centre.lng,
        edgeLat: to.lat,
        edgeLng: to.lng,
        alignedOnMap,
      });
      dragged = maps.planDraft;
    },
    end(released) {
      if (released || maps.planDraft !== dragged) return;
      maps.planDraft = before;
      drawMap();
    },
  };
}
