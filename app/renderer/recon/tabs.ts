/*
 * Switches the tabs once the drawer may be left, and marks the new tab in `data-tab`, by which the
 * page is laid out.
 */
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { setTabState } from '../page/panes.ts';
import { mayLeaveDrawer } from './drawer.ts';
import { onTabShown, type ReconTab, showTab } from './state.ts';

/** The tabs of Timeline Reconstruction. The sheet decides which parts of the page each of them shows. */
export const qelReconTabs = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', {
      async 'recon-tab'({ dataset }) {
        if (await mayLeaveDrawer()) showTab(dataset.reconTab as ReconTab);
      },
    });
    onTabShown((tab, previous) => {
      // The old tab is cleared first, so that a tab shown again, being both old and new, ends up
      // selected.
      setTabState(el(`recon-tab-${previous}`), false);
      setTabState(el(`recon-tab-${tab}`), true);
      // Read before `data-tab` changes, since hiding the focused element can take its focus away.
      // The new tab then gets it, and keyboard users keep their place.
      const hadFocus = el('recon-workspace').contains(document.activeElement);
      el('recon-chrome').dataset.tab = tab;
      if (hadFocus && !document.activeElement?.checkVisibility()) el(`recon-tab-${tab}`).focus();
    });
  },
});
