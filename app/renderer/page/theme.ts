import type { PageContext } from './context.ts';
import { el, setSwitch } from './elements.ts';
import { onMarkup } from './markup.ts';
import { onStateLoaded } from './workspace.ts';

/** The theme shown last, for the time before anyone has signed in. */
const THEME_KEY = 'qel-theme';

let context: Pick<PageContext, 'api' | 'state'>;

/** How the page looks to this user: its theme, and the height of the rows in the list of all cases. */
export const qelThemeUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    if (localStorage.getItem(THEME_KEY) === 'light') setTheme('light');
    onStateLoaded(() => {
      const { theme, compact_cases } = context.state.settings;
      setTheme(theme === 'light' ? 'light' : 'dark');
      showCompactCases(compact_cases === true);
    });
    onMarkup('data-qel-action', {
      'set-theme': ({ dataset: { themeMode = 'dark' } }) => {
        setTheme(themeMode);
        void keepPreference('theme', themeMode);
      },
      'toggle-compact-cases': (toggle) => {
        const isCompact = !toggle.classList.contains('on');
        showCompactCases(isCompact);
        void keepPreference('compact_cases', isCompact);
      },
    });
  },
});

/** The style sheets take all colours from the root element's theme. */
export function setTheme(mode: string): void {
  const isDark = mode === 'dark';
  document.documentElement.dataset.theme = mode;
  document.body.classList.toggle('theme-light', !isDark);
  for (const swatch of document.querySelectorAll<HTMLElement>('.stt-theme-swatch')) {
    const isShown = swatch.dataset.themeMode === (isDark ? 'dark' : 'light');
    swatch.classList.toggle('active', isShown);
    swatch.ariaPressed = String(isShown);
  }
  localStorage.setItem(THEME_KEY, mode);
}

function showCompactCases(isCompact: boolean): void {
  setSwitch(el('toggle-compact-cases'), isCompact);
  el('allcases-table').classList.toggle('compact', isCompact);
}

/** The choice applies to this page even if the host fails to store it. */
async function keepPreference(key: 'theme' | 'compact_cases', value: string | boolean): Promise<void> {
  const { api, state } = context;
  if (state.settings[key] === value) return;
  state.settings = { ...state.settings, [key]: value };
  try {
    await api.settingsSet(key, value);
  } catch (error) {
    console.error(`The preference ${key} was not saved`, error);
  }
}
