import type { MapLockRequest } from '../../src/shared/channels/maps.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { seenMap } from '../../src/shared/maps/seen-map.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { refreshCase } from '../page/open-case.ts';
import { currentFrame } from './canvas.ts';
import { flushMapAutosave } from './drafts.ts';
import { leavePlanFocusHere } from './plan/plan-focus.ts';
import { stopMapMotion } from './playback.ts';
import { drawMap, isEditable, isLocked, maps, onMapChanged, openBundle } from './state.ts';
import { isStillShown, type MapPlace, shownMap, storeMapState } from './store.ts';

let context: Pick<PageContext, 'api' | 'operations' | 'showToast'>;
let isBusy = false;

/** Freezes a map as it is shown, for exports and reconstructions, and lets it be changed again. */
export const qelMapLock = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMapChanged(drawButtons);
    // A locked map has no edits whose answer would tell that another user has unlocked it.
    el('view-maps').addEventListener('pointerdown', () => isLocked() && refreshCase());
    onMarkup('data-qel-action', {
      'maps-lock': (button) => persistMapLockState(true, button),
      'maps-unlock': (button) => persistMapLockState(false, button),
    });
  },
});

async function persistMapLockState(locked: boolean, button: HTMLElement): Promise<void> {
  const place = shownMap();
  if (!place || isBusy) return;
  // The picture would show the plan where it is stored, not where the user sees it.
  if (locked && maps.planDraft && isEditable()) {
    context.showToast(
      'Save the building plan changes, or close the plan settings, before locking the Incident Map.',
      'warning',
    );
    return;
  }
  if (locked && maps.pathPoints.length && isEditable()) {
    context.showToast('Finish or cancel the path before locking the Incident Map.', 'warning');
    return;
  }
  isBusy = true;
  stopMapMotion();
  drawMap();
  try {
    if (!locked) await unlock(place);
    // What is still typed belongs in the picture.
    else if ((await flushMapAutosave()) && isStillShown(place)) await lock(place);
  } finally {
    isBusy = false;
    drawMap();
    keepFocus(button); // It was disabled.
  }
}

async function lock(place: MapPlace): Promise<void> {
  const { operations, showToast } = context;
  const operation = operations.begin({
    kind: 'incident-map-lock',
    title: 'Locking Incident Map',
    currentStep: 'Capturing and verifying the retained map snapshot',
  });
  if (maps.planFocus) leavePlanFocusHere(); // The picture shows the map as it lies.
  const { view, width, height } = currentFrame();
  const bundle = openBundle();
  const reason = await storeLock(place, {
    ...view,
    width: Math.max(320, Math.round(width)),
    height: Math.max(240, Math.round(height)),
    locked: true,
    ...(bundle && { expected: seenMap(bundle) }),
  });
  if (reason !== null) {
    operations.fail(operation, reason || 'Unable to lock the Incident Map');
    return;
  }
  if (isStillShown(place)) maps.mode = 'select';
  refreshCase(); // The names of its records may be newer than the page's.
  operations.complete(operation, 'Incident Map locked for export');
  showToast('Incident map export view locked', 'success');
}

async function unlock(place: MapPlace): Promise<void> {
  if ((await storeLock(place, { locked: false })) !== null) return;
  context.showToast('Incident map export view unlocked', 'success');
}

/** Returns the reason of a failure, which the user has been told, or else null. */
async function storeLock(
  place: MapPlace,
  request: Omit<MapLockRequest, 'workspaceId'>,
): Promise<string | null> {
  const { caseId, workspaceId } = place;
  try {
    await storeMapState(place, context.api.caseMapStateSet(caseId, { ...request, workspaceId }));
    return null;
  } catch (error) {
    const reason = hostMessageOf(error);
    const isUnseen = codeOf(error) === 'QEL_CHANGED_MEANWHILE';
    context.showToast(isUnseen ? reason : `Failed to update map lock state: ${reason}`, 'error', 12_000);
    refreshCase(); // Another user may have drawn on it, or locked or unlocked it.
    return reason;
  }
}

function drawButtons(): void {
  const [lockButton, unlockButton] = [
    el<HTMLButtonElement>('maps-lock-view'),
    el<HTMLButtonElement>('maps-unlock-view'),
  ];
  const locked = isLocked();
  const text = locked ? 'Update Lock' : 'Lock Map';
  if (lockButton.textContent !== text) lockButton.replaceChildren(icon('lock'), text);
  lockButton.title = locked
    ? 'Update the locked export view to the current map framing'
    : 'Lock the current map framing for export';
  lockButton.disabled = isBusy || !openBundle();
  unlockButton.disabled = isBusy || !locked;
}
