import { provideSettingsPane } from '../settings-shell.ts';
import { resetReadiness } from './backup-readiness.ts';
import { showLastBackupTime } from './backup-section.ts';
import { loadDatabaseSecurityStatus } from './encryption-section.ts';
import { refreshWorkspaceMaintenanceStatus } from './workspace-activity.ts';

/** The pane around the sections. Only administrators are offered it; its controls are gated, too. */
export const qelDatabaseSettingsUi = Object.freeze({
  init(): void {
    provideSettingsPane('database', {
      open() {
        showLastBackupTime();
        resetReadiness();
        void refreshWorkspaceMaintenanceStatus();
        void loadDatabaseSecurityStatus();
      },
    });
  },
});
