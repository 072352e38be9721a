/*
 * Shows who uses the workspace, what its maintenance waits for, and when the last backup was made.
 * Once `init` has stored the host API, a refresh writes a waiting text, asks the host for the
 * status, and replaces the text with the answer or with a failure notice.
 */
import type { DatabaseMaintenanceStatus } from '../../../src/shared/backup/workspace-activity.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { activityLines, activitySummary } from './activity-texts.ts';

let api: PageContext['api'];

/** Who uses the shared workspace now, and what its maintenance waits for. */
export const qelWorkspaceActivityUi = Object.freeze({
  init(context: Pick<PageContext, 'api'>): void {
    api = context.api;
  },
});

export async function refreshWorkspaceMaintenanceStatus(): Promise<void> {
  show('Checking workspace activity...', 'Reading active QEL instance and maintenance lease status.');
  try {
    const status: DatabaseMaintenanceStatus = await api.dbMaintenanceStatus();
    const nothing = 'No active QEL instances or database maintenance operations were reported.';
    // Without any lines the join gives an empty string, which is falsy, so the sentence above
    // takes its place.
    show(activitySummary(status), activityLines(status).join('\n') || nothing);
    showLastBackup(status.lastBackupAt);
  } catch (error) {
    // 'Unknown' is kept apart from 'Never', which `showLastBackup` writes for null: a failed read
    // does not tell whether a backup exists.
    el('db-last-backup-time').textContent = 'Unknown';
    show('Workspace activity unavailable', hostMessageOf(error) || 'QEL could not read workspace activity.');
  }
}

function show(summary: string, details: string): void {
  el('db-maintenance-summary').textContent = summary;
  el('db-maintenance-details').textContent = details;
}

export function showLastBackup(time: string | null): void {
  el('db-last-backup-time').textContent = time ? QelTimeFormat.formatLocalDateTime(time) : 'Never';
}
