/*
 * Carries out the choosing, creating, renaming and deleting of a case's map workspaces. Each
 * action notes which case or map it began with, waits for the user or the host, and checks that
 * note again before it touches the screen. Creating ends in `selectMapWorkspace`, the same switch
 * that the list uses, while deleting loads the replacement itself. `maps.switchingTo` is shared
 * with the toolbar: while it is set, no second switch starts and the workspace controls are
 * disabled.
 */
import { codeOf } from '../../src/shared/errors.ts';
import { seenMap } from '../../src/shared/maps/seen-map.ts';
import { countOf } from '../../src/shared/text.ts';
import type { PageContext } from '../page/context.ts';
import { confirmIrreversible, showPrompt } from '../page/dialogs.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import {
  chooseMapWorkspace,
  followCase,
  loadActiveCaseBundle,
  refreshCase,
  storeInCase,
} from '../page/open-case.ts';
import { dropDraftsOf, flushMapAutosave } from './drafts.ts';
import { drawMap, isLocked, maps, openBundle } from './state.ts';
import { isStillShown, shownMap } from './store.ts';
import { mayDropMapWork } from './unfinished.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** The map workspaces of a case: choosing, creating, renaming and deleting them. */
export const qelMapWorkspaces = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-change', {
      'maps-workspace': (select: HTMLSelectElement) => selectMapWorkspace(select.value),
    });
    onMarkup('data-qel-action', {
      'maps-workspace-add': createMapWorkspace,
      'maps-workspace-rename': renameMapWorkspace,
      async 'maps-workspace-remove'(button) {
        await removeMapWorkspace();
        keepFocus(button); // The last workspace can't be removed.
      },
    });
  },
});

/** Runs a step that the host may refuse, and tells its reason. */
async function attempt(what: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    // The message for this code stands alone in the host's words. Other refusals are introduced
    // with the step, as in "Unable to rename Incident Map workspace: …".
    const isUnseen = codeOf(error) === 'QEL_CHANGED_MEANWHILE';
    const reason = hostMessageOf(error);
    const message = isUnseen ? reason : `Unable to ${what} Incident Map workspace: ${reason}`;
    context.showToast(message, 'error', 12_000);
    refreshCase();
  }
}

/** Returns false if it isn't shown: unsaved edits or a failure keep the present one. */
async function selectMapWorkspace(workspaceId: string, { silent = false } = {}): Promise<boolean> {
  const bundle = openBundle();
  // Picking the open workspace, or picking any while a switch runs, does nothing.
  if (!bundle || maps.switchingTo || workspaceId === bundle.mapWorkspace.id) return false;
  // Taken before the first wait. Each later call tells whether the case this switch began in is
  // still the one on screen.
  const isSameCase = followCase();
  const { id: caseId } = bundle.case;
  const name = bundle.mapWorkspaces.find(({ id }) => id === workspaceId)?.name ?? 'Incident Map';
  const used = document.activeElement;
  // Must be set before anything is awaited, since it is what blocks a second switch and disables
  // the controls.
  maps.switchingTo = { id: workspaceId, name };
  drawMap();
  try {
    // Pending edits are stored first, and only then is the user asked about work that isn't stored
    // by itself. A no from either keeps the present map, and the `finally` block puts the list
    // back to it.
    if (!(await flushMapAutosave()) || !(await mayDropMapWork())) return false;
    if (!isSameCase()) return false;
    // `loadActiveCaseBundle` is given no workspace, so the choice has to be made before the load.
    chooseMapWorkspace(caseId, workspaceId);
    const loaded = await loadActiveCaseBundle();
    if (!isSameCase()) return false;
    // Reached when nothing was loaded or another workspace came back. Throwing leads to the
    // `catch` below, which restores the choice and tells the user.
    if (loaded?.mapWorkspace.id !== workspaceId) throw new Error('It no longer exists.');
    if (!silent) context.showToast(`Incident Map switched to ${loaded.mapWorkspace.name}`, 'success');
    return true;
  } catch (error) {
    // With another case open, neither the message nor the restored choice would concern what the
    // user now sees.
    if (!isSameCase()) return false;
    // Also for the next load: the map on screen is still the old one.
    chooseMapWorkspace(caseId, openBundle()?.mapWorkspace.id ?? bundle.mapWorkspace.id);
    context.showToast(`Unable to switch Incident Map: ${hostMessageOf(error)}`, 'error', 7000);
    return false;
  } finally {
    // Runs on every way out, the early returns included. The order matters: `drawMap` enables the
    // controls again, and only an enabled control can take the focus.
    maps.switchingTo = null;
    drawMap();
    keepFocus(used); // It was disabled.
  }
}

async function createMapWorkspace(): Promise<void> {
  const bundle = openBundle();
  if (!bundle) return;
  const isSameCase = followCase();
  const suggestion = `Incident Map ${bundle.mapWorkspaces.length + 1}`;
  const name = await showPrompt('Name the new Incident Map workspace', suggestion);
  // Null means the prompt was cancelled, which needs no message. A blank name does get one.
  if (name === null || !isSameCase()) return;
  if (!name.trim()) return context.showToast('Workspace name is required', 'warning');
  await attempt('create', async () => {
    const { id: caseId } = bundle.case;
    // The new workspace is added to the `current` bundle handed in, not to the one read before the
    // prompt, so changes made in between aren't overwritten.
    const { workspace } = await storeInCase(
      caseId,
      context.api.caseMapWorkspacesCreate(caseId, name.trim()),
      (current, created) => ({
        ...current,
        mapWorkspaces: [...current.mapWorkspaces, created.workspace],
      }),
    );
    // Silent, so that the user gets one message instead of two. If the switch is declined, the
    // workspace exists but the old map stays, and the message below is left out.
    if (!isSameCase() || !(await selectMapWorkspace(workspace.id, { silent: true }))) return;
    context.showToast('Incident Map workspace created', 'success');
  });
}

async function renameMapWorkspace(): Promise<void> {
  const [place, bundle] = [shownMap(), openBundle()];
  if (!place || !bundle) return;
  if (isLocked()) return context.showToast('Unlock this Incident Map before renaming it.', 'warning');
  const { name: oldName } = bundle.mapWorkspace;
  // A cancelled prompt gives undefined and a blank name an empty string, so both end quietly
  // below, as does an unchanged name.
  const name = (await showPrompt('Rename this Incident Map workspace', oldName))?.trim();
  if (!name || name === oldName) return;
  // Both conditions held before the prompt, but the map may have been changed or locked while it
  // was open.
  if (!isStillShown(place) || isLocked()) {
    const refusal = 'The selected Incident Map changed or was locked. Reopen Rename to continue.';
    return context.showToast(refusal, 'warning');
  }
  await attempt('rename', async () => {
    const { caseId, workspaceId } = place;
    // The list entry is replaced by its id, but the open workspace only if it is still the renamed
    // one. Otherwise a user who had moved on would see the wrong map's name.
    await storeInCase(
      caseId,
      context.api.caseMapWorkspacesRename(caseId, workspaceId, name, oldName),
      (current, { workspace }) => ({
        ...current,
        mapWorkspace: current.mapWorkspace.id === workspaceId ? workspace : current.mapWorkspace,
        mapWorkspaces: current.mapWorkspaces.map((one) => (one.id === workspaceId ? workspace : one)),
      }),
    );
    context.showToast('Incident Map workspace renamed', 'success');
  });
}

/**
 * Notes the shown map, reloads the case so that the question counts the current items, then checks
 * that the same map is still shown. The count and the lock are tested on the reloaded case, before
 * the user is asked.
 */
async function removeMapWorkspace(): Promise<void> {
  const place = shownMap();
  await loadActiveCaseBundle(); // The question tells what goes with the workspace.
  const bundle = openBundle();
  if (!place || !bundle || !isStillShown(place)) return;
  if (bundle.mapWorkspaces.length <= 1) {
    return context.showToast('A case must retain at least one Incident Map workspace.', 'info');
  }
  if (isLocked()) {
    return context.showToast('Unlock this Incident Map workspace before deleting it.', 'info');
  }
  const items = countOf(bundle.mapItems.length, 'map item');
  const question = `Delete draft workspace "${bundle.mapWorkspace.name}" and its ${items}?`;
  if (!(await confirmIrreversible(question, '', 'Delete Workspace'))) return;
  await attempt('delete', async () => {
    const { caseId, workspaceId } = place;
    // Built from the same bundle as the question, so the request describes the map the user agreed
    // to delete.
    const request = context.api.caseMapWorkspacesRemove(caseId, workspaceId, seenMap(bundle));
    const { workspace } = await storeInCase(caseId, request);
    // The drafts and the remembered view go even if the user has moved to another map by now. What
    // follows the next check concerns only the screen.
    dropDraftsOf(workspaceId);
    maps.views.delete(workspaceId);
    if (!isStillShown(place)) return;
    // The host's answer names the workspace to show in place of the deleted one.
    chooseMapWorkspace(caseId, workspace.id);
    await loadActiveCaseBundle();
    context.showToast('Incident Map workspace deleted', 'success');
  });
}
