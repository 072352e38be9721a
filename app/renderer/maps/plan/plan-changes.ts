import type {
  MapItem,
  MapPlanPlacement,
  MapPlanRevision,
  MapPlanState,
} from '../../../src/shared/cases/map-records.ts';
import type { ChangedMapPlan, ChangedMapState } from '../../../src/shared/channels/maps.ts';
import { findItemsOnAlignedPlan } from '../../../src/shared/maps/building-plan.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync } from '../../page/dialogs.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { refreshCase } from '../../page/open-case.ts';
import { currentFrame } from '../canvas.ts';
import { drawMap, isEditable, isLocked, maps, openBundle } from '../state.ts';
import { isStillShown, type MapPlace, shownMap, storeMapState } from '../store.ts';
import { mayDropPlanDraft } from '../unfinished.ts';
import { fitPlan, leavePlanFocus } from './plan-focus.ts';
import { dropPlanImage } from './plan-image.ts';
import { isPlanViewEnabled } from './shown-plan.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** What investigators import, save, show and remove as the building plan of a map. */
export const qelMapPlanChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

interface Change {
  /** Returns null if the user has cancelled it. */
  readonly request: (place: MapPlace) => Promise<ChangedMapState | ChangedMapPlan | null>;
  readonly done: string;
  readonly refused: string;
  /** Leaves what the user has yet to save. */
  readonly keepsDraft?: boolean;
}

const activePlan = (): MapPlanRevision | null => openBundle()?.mapState.activePlan ?? null;

/** As the host does: what lies on an aligned plan has a place on the map. */
function placeItems(items: readonly MapItem[], state: MapPlanState): readonly MapItem[] {
  const unplaced = items.filter(({ drawnOnMap }) => drawnOnMap === false);
  const placed = new Set(findItemsOnAlignedPlan(unplaced, state));
  return items.map((item) => (placed.has(item) ? { ...item, drawnOnMap: true } : item));
}

/** Returns whether the change is stored and the map still shown. */
async function store({ request, done, refused, keepsDraft }: Change): Promise<boolean> {
  const place = shownMap();
  if (!place || !isEditable()) return false;
  const draft = maps.planDraft;
  try {
    const answer = await request(place);
    if (!answer) return false;
    await storeMapState(place, Promise.resolve(answer), placeItems);
  } catch (error) {
    context.showToast(hostMessageOf(error) || refused, 'error', 7000);
    refreshCase(); // Another user may have locked the map or changed its plan.
    return false;
  }
  refreshCase();
  context.showToast(done, 'success');
  if (!isStillShown(place)) return false;
  // What the user has changed since then is still unsaved.
  if (!keepsDraft && maps.planDraft === draft) maps.planDraft = null;
  drawMap();
  return true;
}

/** Lets the user choose an image, and places it in the middle of the map. */
export async function importPlan(placement: Omit<MapPlanPlacement, keyof typeof NOWHERE>): Promise<void> {
  if (isLocked()) {
    context.showToast('Unlock the Incident Map before importing a building plan.', 'warning');
    return;
  }
  if (!(await mayDropPlanDraft())) return;
  const { width, height, toMap } = currentFrame();
  const [x, y] = [width / 2, height / 2];
  const [centre, edge] = [toMap({ x, y }), toMap({ x: x + Math.min(0.3 * width, 320), y })];
  const isStored = await store({
    async request({ caseId, workspaceId }) {
      const answer = await context.api.caseMapPlansImport(caseId, {
        ...placement,
        centerLat: centre.lat,
        centerLng: centre.lng,
        edgeLat: edge.lat,
        edgeLng: edge.lng,
        workspaceId,
      });
      return 'canceled' in answer ? null : answer;
    },
    done: 'Building plan imported and hashed.',
    refused: 'Building plan import failed.',
  });
  if (isStored) fitPlan();
}
const NOWHERE = { centerLat: 0, centerLng: 0, edgeLat: 0, edgeLng: 0 };

/** Stores what the user has changed of the plan, as a new revision. */
export async function savePlan(plan: MapPlanRevision): Promise<void> {
  const changes = maps.planDraft?.changes ?? {};
  if (!plan.name.trim()) return context.showToast('Enter a building plan name.', 'warning');
  await store({
    request: ({ caseId, workspaceId }) =>
      context.api.caseMapPlansRevise(caseId, plan.id, changes, workspaceId),
    done: 'Building plan changes saved.',
    refused: 'Building plan calibration could not be saved.',
  });
}

export async function restorePlanRevision(revisionId: string): Promise<void> {
  if (!revisionId) return;
  const isStored =
    (await mayDropPlanDraft()) &&
    (await store({
      request: ({ caseId, workspaceId }) => context.api.caseMapPlansActivate(caseId, revisionId, workspaceId),
      done: 'Saved building plan version restored.',
      refused: 'Building plan revision could not be activated.',
    }));
  if (!isStored) drawMap(); // The list names the active revision again.
}

export async function togglePlanView(): Promise<void> {
  if (!activePlan()) return;
  const isShown = isPlanViewEnabled();
  await store({
    request: ({ caseId, workspaceId }) => context.api.caseMapPlansSetView(caseId, !isShown, workspaceId),
    done: isShown ? 'Building plan hidden.' : 'Building plan shown.',
    refused: 'Building plan visibility could not be changed.',
    keepsDraft: true,
  });
}

/** Asks whether to take the plan off the map. Returns false if there is nothing to remove. */
export function removeActivePlan(): boolean {
  const plan = activePlan();
  if (!plan || !isEditable()) return false;
  void confirmRemoval(plan);
  return true;
}

async function confirmRemoval(plan: MapPlanRevision): Promise<void> {
  const question = `Remove ${plan.name || 'this building plan'} from this workspace?`;
  const place = shownMap();
  if (!(await confirmAsync(question)) || !place || !isStillShown(place)) return;
  const isStored = await store({
    request: ({ caseId, workspaceId }) => context.api.caseMapPlansDeactivate(caseId, workspaceId),
    done: 'Building plan removed from this workspace.',
    refused: 'Building plan could not be removed.',
  });
  if (!isStored) return;
  dropPlanImage();
  if (maps.planFocus) leavePlanFocus();
}
