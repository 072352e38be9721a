import { provideSettingsPane } from '../settings-shell.ts';
import { resetReadiness } from './backup-readiness.ts';
import { loadDatabaseSecurityStatus } from './encryption-section.ts';
import { refreshWorkspaceMaintenanceStatus } from './workspace-activity.ts';

/** The pane around the sections. Only administrators are offered it; its controls are gated, too. */
export const qelDatabaseSettingsUi = Object.freeze({
  init(): void {
    provideSettingsPane('database', {
      open() {
        resetReadiness();
        void refreshWorkspaceMaintenanceStatus();
        void loadDatabaseSecurityStatus();
      },
    });
  },
});
