/*
 * Exports the current view of the heat map as a PDF when its button is used. The data is loaded
 * and checked first; then an operation is begun, its progress is followed by id, and the request
 * goes out through the page's api. The answer ends the operation as complete, failed or cancelled.
 * After each wait the code checks that the user is still the same, and otherwise leaves without a
 * message.
 */
import { describeLeftOut } from '../../src/shared/maps/heat-filter.ts';
import type { MapFrame } from '../../src/shared/maps/map-frame.ts';
import { worldWidth } from '../../src/shared/maps/projection.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { followUser } from '../page/session.ts';
import { currentFrame } from './canvas.ts';
import { countLeftOut, ensureGlobalHeatData, getGlobalHeatFilteredItems, globalHeat } from './heat-data.ts';
import { display } from './state.ts';

let context: Pick<PageContext, 'api' | 'operations' | 'showToast' | 'reveal'>;
/** The top bar draws its buttons anew, so the button can't tell whether an export is running. */
let isExporting = false;

/** The document of what the Global Heat Map shows. */
export const qelHeatExport = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      async 'global-heat-export-pdf'() {
        // Set before the first wait and reset in `finally`, so a second click does nothing while
        // an export runs, and a failed one doesn't block the next.
        if (isExporting) return;
        isExporting = true;
        await exportGlobalHeatMapPdf().finally(() => {
          isExporting = false;
        });
      },
    });
  },
});

async function exportGlobalHeatMapPdf(): Promise<void> {
  const { api, operations, showToast, reveal } = context;
  // Taken before the first wait, so that it stands for the user who asked for the export.
  const isSameUser = followUser();
  await ensureGlobalHeatData();
  if (!isSameUser()) return;
  // Ends before an operation is begun, so an empty map leaves only a toast. Reasons for left-out
  // items are preferred to the general message.
  if (!getGlobalHeatFilteredItems().length) {
    const leftOut = describeLeftOut(countLeftOut());
    return showToast(leftOut || 'No heat-map points match the current filters.', 'warning');
  }
  // The view is sent on its own below, so only the other display settings join the filters.
  const { view: _view, ...shown } = display;
  const { pinTypes } = globalHeat.filters;
  // The document names the chosen types, unless they are all that there are.
  const hasAllTypes = [...globalHeat.presentTypes].every((type) => pinTypes?.includes(type) ?? true);
  const frame = currentFrame();
  const operationId = operations.beginDeferred({
    kind: 'global-heat-map-export',
    title: 'Exporting Global Heat Map',
    currentStep: 'Waiting for export destination',
    steps: ['Choose destination', 'Render snapshot', 'Build PDF', 'Save PDF'],
  });
  // Progress of other exports may arrive here too, so the id decides. The first matching message
  // activates the deferred operation.
  const unsubscribe = api.onGlobalHeatMapExportProgress(({ operationId: id, message, percent }) => {
    if (id === operationId) operations.activate(id, { currentStep: message, percent });
  });
  // Marks the operation as failed and shows the same message as a toast. `savedTo` is given where
  // a file exists all the same, so that its folder can be offered.
  const fail = (message: string, type: 'warning' | 'error', savedTo = '') => {
    const action = reveal.folderButtonFor(savedTo);
    operations.fail(operationId, message, { action });
    showToast(message, type, 9000, action);
  };
  try {
    // With types A and B present and both chosen, pinTypes is sent empty; with A alone it is
    // ['A']. The picture is somewhat larger than the canvas but has a least size: a canvas of 1000
    // by 1000 gives 1700 by 1080, one of 2000 by 1000 gives 2360 by 1080.
    const answer = await api.globalHeatMapExportPdf({
      view: frame.view,
      filters: { ...globalHeat.filters, pinTypes: (!hasAllTypes && pinTypes) || [], ...shown },
      exportMeta: {
        label: 'Current Global Heat Map View',
        width: Math.max(1700, Math.round(1.18 * frame.width)),
        height: Math.max(980, Math.round(1.08 * frame.height)),
        visibleBounds: boundsOf(frame),
      },
      operationId,
    });
    if (!isSameUser()) return;
    if (isSavedOutput(answer)) {
      const saved = 'Global Heat Map PDF saved';
      const { tone, message } = savedOutputFeedback(answer, {
        saved,
        unverified: 'Global Heat Map PDF saved, but it could not be verified.',
        incomplete: 'Global Heat Map PDF saved; completion is incomplete.',
      });
      // A file that was saved but not verified or not completed counts as failed here, with the
      // folder still within reach.
      if (tone !== 'success') return fail(message, tone, answer.savedTo);
      const action = reveal.folderButtonFor(answer.savedTo);
      operations.complete(operationId, saved, { action });
      showToast(saved, 'success', 7000, action);
    } else if ('error' in answer) fail(answer.error, 'error');
    else operations.cancel(operationId, 'Export cancelled');
  } catch (error) {
    // An error that arrives after the user has changed is dropped, as an answer is.
    if (isSameUser()) fail(formatActionError('Exporting the heat map PDF', error), 'error');
  } finally {
    // Runs on each way out, also the early returns, so no listener outlives its export.
    unsubscribe();
  }
}

/** Null where the short way from west to east would lead around the other side of the world. */
function boundsOf({ width, height, view, toMap }: MapFrame) {
  // If the world is 1024 pixels wide at this zoom, a canvas of more than 512 gets no bounds.
  if (width > worldWidth(view.zoom) / 2) return null;
  // Two opposite corners are enough for the four sides.
  const [topLeft, bottomRight] = [toMap({ x: 0, y: 0 }), toMap({ x: width, y: height })];
  return {
    north: topLeft.lat,
    west: topLeft.lng,
    south: bottomRight.lat,
    east: bottomRight.lng,
    paddingPx: 34,
  };
}
