import type { PageModule } from '../page/context.ts';
import { qelAboutUi } from './about-pane.ts';
import { qelBrandingSettingsUi } from './branding-pane.ts';
import { qelCaseNumberingUi } from './case-numbering-pane.ts';
import { qelBackupReadinessUi } from './database/backup-readiness.ts';
import { qelBackupUi } from './database/backup-section.ts';
import { qelDatabaseSettingsUi } from './database/database-pane.ts';
import { qelDbEncryptionUi } from './database/encryption-section.ts';
import { qelDatabaseResetUi } from './database/reset-section.ts';
import { qelRestoreUi } from './database/restore-section.ts';
import { qelWorkspaceActivityUi } from './database/workspace-activity.ts';
import { qelFileNamingSettingsUi } from './file-naming-pane.ts';
import { qelOfflineMapsUi } from './offline-maps-pane.ts';
import { qelOwnAccountUi } from './people/own-account.ts';
import { qelTeamsUi } from './people/teams-pane.ts';
import { qelUsersSettingsUi } from './people/users-pane.ts';
import { qelRetentionUi } from './retention-periods.ts';
import { qelSettingsShellUi } from './settings-shell.ts';
import { qelStoragePaneUi } from './storage-pane.ts';
import { qelSettingsTaxonomyUi } from './taxonomies/taxonomy-panes.ts';
import { qelUpdateUi } from './update-ui.ts';

/** The Settings view and its panes. */
export const settingsModules: readonly PageModule[] = [
  // One line for each pane.
  qelCaseNumberingUi,
  qelFileNamingSettingsUi,
  qelSettingsTaxonomyUi,
  qelStoragePaneUi,
  qelRetentionUi,
  qelUpdateUi,
  qelOfflineMapsUi,
  qelTeamsUi,
  qelUsersSettingsUi,
  qelOwnAccountUi,
  qelBrandingSettingsUi,
  qelWorkspaceActivityUi,
  qelBackupReadinessUi,
  qelBackupUi,
  qelRestoreUi,
  qelDbEncryptionUi,
  qelDatabaseResetUi,
  qelDatabaseSettingsUi,
  qelAboutUi,
  qelSettingsShellUi,
];
