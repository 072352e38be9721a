import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { provide } from '../page/operations.ts';
import { setPaneState, setTabState } from '../page/panes.ts';
import { currentRole, onSessionEnd, onSessionStart } from '../page/session.ts';
import { provideView } from '../page/view-work.ts';
import { refreshSettings } from '../page/workspace.ts';
import { manageAsAdminPane } from './admin-managed-panes.ts';
import { SETTINGS_TABS, type SettingsTab, type SettingsTabId } from './settings-tabs.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Opens a tab of the Settings view; it doesn't switch to the view. */
    settingsTab(tab: SettingsTabId): void;
  }
}

export interface SettingsPane {
  /** Fills the pane from `state.settings`. Runs each time the pane is shown, and reports its own failures. */
  open?(): unknown;
}

const FIRST_TAB: SettingsTabId = 'file-naming';
const tabs: readonly SettingsTab[] = SETTINGS_TABS;
const panes = new Map<string, SettingsPane>();
let context: Pick<PageContext, 'state' | 'showToast'>;
let openTab: string = FIRST_TAB;

/** Call it in a pane module's `init`. The frame makes a `managed` pane read-only for other roles. */
export function provideSettingsPane(id: SettingsTabId, pane: SettingsPane): void {
  if (panes.has(id)) throw new Error(`Two modules provide the settings pane ${id}.`);
  panes.set(id, pane);
  if (tabs.find((tab) => tab.id === id)?.access === 'managed') manageAsAdminPane(el(`stt-pane-${id}`));
}

/** The Settings view: its navigation, and which pane is shown. */
export const qelSettingsShellUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    el('stt-nav').replaceChildren(...tabs.flatMap(navigationFor));
    provideSettingsPane('appearance', {}); // Its controls belong to the theme module.
    provide({ settingsTab });
    provideView('settings', {
      async enter({ isCurrent }) {
        settingsTab(openTab);
        const shown = context.state.settings;
        await refreshSettings(); // Another administrator may have changed them.
        if (isCurrent() && context.state.settings !== shown) settingsTab(openTab);
      },
    });
    onMarkup('data-qel-action', {
      'settings-tab': ({ dataset }) => settingsTab(dataset.settingsTab ?? FIRST_TAB),
    });
    onSessionStart(offerTabs);
    onSessionEnd(() => {
      openTab = FIRST_TAB;
    });
  },
});

function navigationFor({ id, label, section, badge }: SettingsTab): HTMLElement[] {
  const entry = make(
    'button',
    {
      type: 'button',
      class: 'stt-nav-item',
      id: `stt-nav-${id}`,
      hidden: true,
      'data-qel-action': 'settings-tab',
      'data-settings-tab': id,
    },
    label,
  );
  if (badge) entry.append(make('span', { class: 'chip tone-info', id: badge.id, hidden: true }, badge.text));
  return section ? [make('div', { class: 'nav-section' }, section), entry] : [entry];
}

const isOffered = ({ id, access }: SettingsTab): boolean =>
  panes.has(id) && (access !== 'admin-only' || currentRole() === 'admin');

function offerTabs(): void {
  for (const tab of tabs) el(`stt-nav-${tab.id}`).hidden = !isOffered(tab);
}

/** A tab that this user isn't offered gives way to the first one that is. */
function settingsTab(id: string): void {
  const wanted = tabs.find((tab) => tab.id === id);
  const shown = wanted && isOffered(wanted) ? wanted : tabs.find(isOffered);
  if (wanted?.refusal && shown !== wanted) context.showToast(wanted.refusal, 'warning');
  if (!shown) return;
  openTab = shown.id;
  for (const one of panes.keys()) {
    const entry = el(`stt-nav-${one}`);
    setPaneState(el(`stt-pane-${one}`), one === openTab);
    setTabState(entry, one === openTab);
    entry.ariaCurrent = one === openTab ? 'true' : null;
  }
  panes.get(openTab)?.open?.();
}
