/*
 * Puts the page's functions for building and switching views into a global object, so that a test
 * can provide views of its own from code it evaluates in the page. On loading it initialises just
 * the workspace state and the late modules, both with one small context, before the global is set.
 */
import { createCanvasSurface, keepLook } from '../../app/renderer/page/canvas-surface.ts';
import type { PageContext } from '../../app/renderer/page/context.ts';
import { fillTable } from '../../app/renderer/page/long-table.ts';
import { onMarkup } from '../../app/renderer/page/markup.ts';
import { provide } from '../../app/renderer/page/operations.ts';
import { listenToGestures } from '../../app/renderer/page/pointer-gestures.ts';
import { createPageState } from '../../app/renderer/page/state.ts';
import { switchView } from '../../app/renderer/page/switch-view.ts';
import { provideView, qelLateModules } from '../../app/renderer/page/view-work.ts';
import { createWindowedList } from '../../app/renderer/page/windowed-list.ts';
import { qelWorkspaceState, refreshAppStateAfterOpen } from '../../app/renderer/page/workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';

declare const qelApi: QelApi;

// Without the views' own modules, so that a test can bring some of its own.
const context = { api: qelApi, state: createPageState(), showToast() {} };
qelWorkspaceState.init(context);
// The cast passes the small context off as a whole `PageContext`: a module that asks it for more
// than `api`, `state` and `showToast` finds nothing there.
qelLateModules.init(context as unknown as PageContext);

const viewModules = {
  createCanvasSurface,
  keepLook,
  createWindowedList,
  fillTable,
  listenToGestures,
  onMarkup,
  provide,
  provideView,
  switchView,
  refreshAppStateAfterOpen,
};
export type ViewModules = typeof viewModules;
Object.assign(globalThis, { viewModules });
