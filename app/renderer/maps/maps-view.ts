/*
 * Ties the map view to the life of the case and of the page. Loading a case adopts its workspace
 * and drops tools and a selection that no longer fit, and leaving it clears the map state and the
 * texts left in closed panels. Entering the view draws the map and opens the basemap, and leaving
 * the view stops what runs without resetting the case context. `modules.ts` imports this module
 * lazily, so its parts come with it.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { PageModule } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onCaseLeft, onCaseLoaded } from '../page/open-case.ts';
import { currentSession } from '../page/session.ts';
import { getCurrentView } from '../page/switch-view.ts';
import type { ViewEntry } from '../page/view-work.ts';
import { basemap, currentView, openMapCanvas, redrawCanvas } from './canvas.ts';
import { qelMapChanges } from './changes.ts';
import { qelMapDrafts } from './drafts.ts';
import { qelMapItemList } from './item-list.ts';
import { mapItems } from './items.ts';
import { qelMapKeys } from './keys.ts';
import { qelMapLock } from './lock.ts';
import { qelMapNotes } from './notes-pdf.ts';
import { dropPlanImage, qelMapPlanImage } from './plan/plan-image.ts';
import { qelMapPlanOverlayUi } from './plan/plan-panel.ts';
import { qelMapPlaybackUi, stopMapMotion } from './playback.ts';
import { listenToMap } from './pointer.ts';
import { qelFieldOfViewPopover } from './popovers/field-of-view.ts';
import { qelPathMotionPopover } from './popovers/path-motion.ts';
import { closePopover, qelMapPopovers } from './popovers/popover.ts';
import { qelRecordLinkPopover } from './popovers/record-link.ts';
import { qelMapsSidebar } from './sidebar.ts';
import {
  drawMap,
  maps,
  onMapChanged,
  qelMapsState,
  resetMapCaseContext,
  resumeMapWork,
  suspendMapWork,
} from './state.ts';
import { qelMapsToolbar } from './toolbar.ts';
import { qelUnfinishedMapWork } from './unfinished.ts';
import { qelMapWorkspaces } from './workspaces.ts';

/** These keep their content when they close, and nothing of a case may stay on the page when it is left. */
const FILLED_WHEN_OPENED = [
  'maps-item-tooltip',
  'maps-path-popover-title',
  'maps-motion-pin-select',
  'maps-fov-popover-title',
  'maps-link-current',
  'maps-link-record-select',
  'maps-record-popover-content',
  'maps-plan-card-name',
  'maps-plan-status',
  'maps-plan-revision-select',
];

/** The workspace that the tools and the selection belong to. */
let shownWorkspaceId = '';

/** The Incident Map: where it happened, drawn on a map. */
const qelMapsViewUi = Object.freeze({
  init(): void {
    openMapCanvas();
    listenToMap();
    onMapChanged(redrawCanvas);
    onCaseLoaded(showCase);
    onCaseLeft(() => {
      // Without a session, the work is suspended under its workspace before the reset below.
      // `showCase` resumes it by the same id.
      if (!currentSession()) suspendMapWork(shownWorkspaceId);
      resetMapCaseContext();
      drawMap();
      for (const id of FILLED_WHEN_OPENED) el(id).replaceChildren();
      // A tooltip title and a field's value are not child nodes, so emptying the elements above
      // does not cover them.
      el('maps-items').title = '';
      el<HTMLInputElement>('maps-link-search').value = '';
    });
  },
});

export const modules: readonly PageModule[] = [
  qelMapsState,
  qelMapDrafts,
  qelMapChanges,
  qelMapWorkspaces,
  qelMapsSidebar,
  qelMapItemList,
  qelMapsToolbar,
  qelMapPlaybackUi,
  qelMapLock,
  qelMapNotes,
  qelMapPlanImage,
  qelMapPlanOverlayUi,
  qelMapPopovers,
  qelFieldOfViewPopover,
  qelPathMotionPopover,
  qelRecordLinkPopover,
  qelMapKeys,
  qelUnfinishedMapWork,
  qelMapsViewUi,
];

export const needsCase = true;

export function enter({ isCurrent }: ViewEntry): void {
  drawMap();
  // The opening is not awaited. It is given `isCurrent` because the user may leave the view in the
  // meantime.
  void basemap.open(currentView, isCurrent);
}

export function leave(): void {
  closePopover();
  stopMapMotion();
  dropPlanImage();
  basemap.close();
}

/** After each load of the case, which may bring another workspace, or lack the selected item. */
function showCase({ mapWorkspace }: CaseBundle): void {
  // This has to compare before the id is replaced below. A reload with the same workspace keeps
  // the tools and the selection, while another workspace starts afresh.
  if (mapWorkspace.id !== shownWorkspaceId) resetMapCaseContext();
  shownWorkspaceId = mapWorkspace.id;
  resumeMapWork(mapWorkspace.id);
  // Checked after the work is resumed, because `mapItems` includes changes that are not stored
  // yet. An id that is no longer among the items would otherwise stay selected.
  if (!mapItems().some(({ id }) => id === maps.selectedItemId)) maps.selectedItemId = null;
  // While another view is shown there is nothing to draw, and `enter` draws the map when the user
  // comes back.
  if (getCurrentView() === 'maps') drawMap();
}
