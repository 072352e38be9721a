import type { PageModule } from '../page/context.ts';
import { qelSettingsShellUi } from './settings-shell.ts';

/** The Settings view and its panes. */
export const settingsModules: readonly PageModule[] = [
  // One line for each pane.
  qelSettingsShellUi,
];
