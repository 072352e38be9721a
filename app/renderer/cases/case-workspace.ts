import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import {
  isCaseFresh,
  loadActiveCaseBundle,
  onCaseGone,
  onCaseLeft,
  onCaseLoaded,
  refreshCase,
} from '../page/open-case.ts';
import { provide } from '../page/operations.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import { getCurrentView, redrawView } from '../page/switch-view.ts';
import { VIEWS } from '../page/view-table.ts';
import { provideView } from '../page/view-work.ts';
import { lockOfCase } from './case-changes.ts';

const PANEL_KEY = 'qel-right-panel-collapsed';

let context: Pick<PageContext, 'state' | 'showToast' | 'switchView'>;

/**
 * The view of the open case. Its markup is rebuilt for each case, so that no input, selection or undo history carries
 * over to the next one.
 */
export const qelCaseWorkspaceUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    layOut();
    onCaseLeft(layOut);
    onCaseLoaded(show);
    onCaseGone(leavePurgedCase);
    provide({ ensureActiveCaseOrRedirect });
    provideView('case', { enter });
    onMarkup('data-qel-action', {
      'retry-case': redrawView,
      'toggle-case-right-panel': toggleCaseRightPanel,
    });
  },
});

function layOut(): void {
  document.getElementById('case-workspace')?.remove();
  const markup = el<HTMLTemplateElement>('case-workspace-markup');
  markup.before(document.importNode(markup.content, true));
  el('case-workspace').classList.toggle('right-collapsed', isPanelFolded());
}

function show(): void {
  el('case-workspace').hidden = false;
  el('case-not-loaded').hidden = true;
  const lock = lockOfCase();
  const banner = el('case-lock-banner');
  banner.hidden = !lock;
  if (lock) banner.lastElementChild?.replaceChildren(LOCK_MESSAGES[lock]);
}

const LOCK_MESSAGES = {
  Archived: 'This case is archived. Restore the case before making changes.',
  'In Review': 'This case is Under Review. General editing is locked; review work remains available.',
  'Legal Hold': 'This case is on Legal Hold. Change the status before editing.',
} as const;

/** A bundle that the page already has is shown at once and reloaded in the background. */
async function enter(): Promise<void> {
  if (!ensureActiveCaseOrRedirect() || isCaseFresh()) return;
  if (context.state.bundle) return refreshCase();
  try {
    await loadActiveCaseBundle();
  } catch (error) {
    console.error('The case could not be loaded.', error);
    el('case-not-loaded-reason').textContent = hostMessageOf(error);
    el('case-not-loaded').hidden = false;
  }
}

function leavePurgedCase(): void {
  context.showToast('This case no longer exists.', 'warning', 7000);
  const view = getCurrentView();
  // Views such as the settings don't depend on the case, and may hold unsaved input.
  if (view === 'all-cases' || (view && VIEWS[view].showsCaseNumber)) context.switchView('all-cases');
}

function ensureActiveCaseOrRedirect(): boolean {
  if (context.state.activeCaseId !== null) return true;
  context.switchView('all-cases');
  showDbModal({
    title: 'No case selected',
    body: 'Please open or create a case before using this view.',
    tone: 'warning',
    confirmLabel: 'OK',
    showCancel: false,
    onConfirm: () => hideDbModal('confirmed'),
  });
  return false;
}

/** In a small window the panel is folded by default. */
const isPanelFolded = (): boolean =>
  (localStorage.getItem(PANEL_KEY) ?? (matchMedia('(max-width: 1450px)').matches ? '1' : '0')) === '1';

function toggleCaseRightPanel(): void {
  const workspace = el('case-workspace');
  delete workspace.dataset.autoCollapsed; // The user's choice overrides automatic folding.
  localStorage.setItem(PANEL_KEY, workspace.classList.toggle('right-collapsed') ? '1' : '0');
}
