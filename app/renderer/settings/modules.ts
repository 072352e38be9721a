import type { PageModule } from '../page/context.ts';
import { qelRetentionUi } from './retention-periods.ts';
import { qelSettingsShellUi } from './settings-shell.ts';
import { qelStoragePaneUi } from './storage-pane.ts';
import { qelSettingsTaxonomyUi } from './taxonomies/taxonomy-panes.ts';
import { qelUpdateUi } from './update-ui.ts';

/** The Settings view and its panes. */
export const settingsModules: readonly PageModule[] = [
  // One line for each pane.
  qelSettingsTaxonomyUi,
  qelStoragePaneUi,
  qelRetentionUi,
  qelUpdateUi,
  qelSettingsShellUi,
];
