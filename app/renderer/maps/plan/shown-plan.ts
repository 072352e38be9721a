import type { MapPlanPlacement, MapPlanRevision, MapPoint } from '../../../src/shared/cases/map-records.ts';
import { planAtZoom } from '../../../src/shared/maps/building-plan.ts';
import type { PlanAxis } from '../../../src/shared/maps/map-frame.ts';
import { isEditable, maps, openBundle } from '../state.ts';

export const centreOf = ({ centerLat, centerLng }: MapPlanPlacement): MapPoint => ({
  lat: centerLat,
  lng: centerLng,
});
export const edgeOf = ({ edgeLat, edgeLng }: MapPlanPlacement): MapPoint => ({ lat: edgeLat, lng: edgeLng });

/** The active building plan, with the changes that the user has yet to save. */
export function renderedPlan(): MapPlanRevision | null {
  const plan = openBundle()?.mapState.activePlan ?? null;
  const draft = isEditable() ? maps.planDraft : null;
  return plan && draft?.planId === plan.planId ? { ...plan, ...draft.changes } : plan;
}

export const isPlanViewEnabled = (): boolean => openBundle()?.mapState.planViewEnabled === true;

/** The plan that is drawn at this zoom. While it is shown alone, that is every zoom. */
export function drawnPlan(zoom: number): MapPlanRevision | null {
  const plan = renderedPlan();
  if (maps.planFocus) return plan;
  return isPlanViewEnabled() ? planAtZoom(plan, zoom) : null;
}

/** Whether presses move the plan: while its settings are open and no drawing tool is chosen. */
export const isPlanMovable = (): boolean =>
  maps.isPlanOpen && isEditable() && (maps.mode === 'select' || maps.mode === 'pan');

/** How the plan lies that is shown alone and upright; null while none is. */
export function uprightPlan(): PlanAxis | null {
  const plan = maps.planFocus && renderedPlan();
  return plan && { center: centreOf(plan), edge: edgeOf(plan) };
}
