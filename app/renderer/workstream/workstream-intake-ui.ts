/*
 * Switches the Workstream view between its three tabs and remembers the chosen one in
 * `currentTab`. Markup actions and the provided operation both end in `wsFocusTab`, which updates
 * tabs, panes, navigation and the view's name together. Whenever the view is switched to, the
 * remembered tab is focused again.
 */
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { provide } from '../page/operations.ts';
import { setPaneState, setTabState } from '../page/panes.ts';
import { onSessionEnd } from '../page/session.ts';
import { afterSwitchView, markNavItem, nameView, switchView } from '../page/switch-view.ts';
import { TABS, type WorkstreamTab } from './workstream-filters.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    switchWorkstreamTab(tab: WorkstreamTab): boolean;
  }
}

const TITLES = { findings: 'Findings', tasks: 'Tasks', comments: 'Comments' } as const;

let currentTab: WorkstreamTab = 'findings';

/** The tabs of the Workstream view, and the ways to them. */
export const qelWorkstreamIntakeUi = Object.freeze({
  init(): void {
    provide({ switchWorkstreamTab });
    afterSwitchView((view) => {
      if (view === 'workstream') wsFocusTab(currentTab);
    });
    // The next session starts on the first tab instead of the one last used.
    onSessionEnd(() => {
      currentTab = 'findings';
    });
    onMarkup('data-qel-action', {
      'switch-workstream-tab': ({ dataset }) => switchWorkstreamTab(dataset.workstreamTab as WorkstreamTab),
      'focus-workstream-tab': ({ dataset }) => wsFocusTab(dataset.workstreamFocus as WorkstreamTab),
    });
  },
});

/** Shows the Workstream view on the tab. Returns false if the switch was refused. */
export function switchWorkstreamTab(tab: WorkstreamTab): boolean {
  const isShown = switchView('workstream');
  // A refused switch leaves the remembered tab unchanged.
  if (isShown) wsFocusTab(tab);
  return isShown;
}

function wsFocusTab(shown: WorkstreamTab): void {
  currentTab = shown;
  for (const tab of TABS) {
    setTabState(el(`wkst-nav-${tab}`), tab === shown);
    setPaneState(el(`wkst-pane-${tab}`), tab === shown);
  }
  markNavItem(`nav-${shown}`);
  nameView('workstream', TITLES[shown]);
}
