/*
 * Puts the state of the workspace into words: activitySummary gives one phrase, activityLines the
 * details behind it. Neither keeps state or touches the page, and both rely on small helpers that
 * have a wording ready for a missing user, process number, time or age.
 */
import type {
  DatabaseMaintenanceStatus,
  PublicProcessRecord,
} from '../../../src/shared/backup/workspace-activity.ts';
import { countOf } from '../../../src/shared/text.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';

/**
 * Only the most pressing fact is named: a pending sweep before maintenance, and maintenance before
 * the count. activityLines still lists them all.
 */
export function activitySummary({
  retention,
  maintenanceActive,
  activeInstances,
}: DatabaseMaintenanceStatus): string {
  if (retention.pending) return 'Automatic retention sweep pending';
  if (maintenanceActive) return 'Database maintenance is active';
  return countOf(activeInstances.length, 'active QEL instance');
}

/** One line for each thing that support has to know. */
export function activityLines(status: DatabaseMaintenanceStatus): readonly string[] {
  const { packageVersionIntegrity: versions, maintenanceActive, maintenance, activeInstances } = status;
  const lines: string[] = [];
  // Null gives no line, just like a result without duplicates.
  if (versions && !versions.ok) {
    const groups = countOf(versions.duplicateGroupCount, 'duplicate group');
    lines.push(`Package version integrity requires support review (${groups})`);
  }
  if (maintenanceActive) {
    const age = formatHeartbeatAge(maintenance?.heartbeatAgeMs);
    lines.push(
      `${maintenance?.operation || 'maintenance'} by ${userOf(maintenance)} (${pidOf(maintenance)}, ${age})`,
    );
  }
  lines.push(...retentionLines(status.retention));
  for (const instance of activeInstances) {
    const { version, processState, heartbeatAgeMs } = instance;
    const state = [version || 'version unavailable', processState, formatHeartbeatAge(heartbeatAgeMs)];
    lines.push(`${userOf(instance)} - ${[pidOf(instance), ...state].join(', ')}`);
  }
  return lines;
}

/**
 * Any other reason, or none, is worded as database access being unavailable.
 */
const DELAYS: Readonly<Record<string, string>> = {
  workspace_in_use: 'workspace is in use by another QEL instance',
  file_job_running: 'files are being copied or exported',
};

function retentionLines({
  pending,
  reason,
  lastAttemptAt,
  lastSuccessAt,
}: DatabaseMaintenanceStatus['retention']): readonly string[] {
  // With nothing pending, a sweep that never succeeded is not mentioned at all.
  if (!pending) return lastSuccessAt ? [`Last retention sweep: ${timeOf(lastSuccessAt)}`] : [];
  const why = DELAYS[reason ?? ''] ?? 'database access is not currently available';
  return [
    `Retention pending: ${why}; last attempt ${timeOf(lastAttemptAt)}; last success ${timeOf(lastSuccessAt)}`,
  ];
}

const timeOf = (time: string | null): string => (time ? QelTimeFormat.formatLocalDateTime(time) : 'never');
const userOf = (owner: PublicProcessRecord | null): string => owner?.windowsUser || 'Unknown Windows user';
/**
 * Compared with null, so that a process number of 0 would still be shown.
 */
const pidOf = (owner: PublicProcessRecord | null): string =>
  owner?.pid == null ? 'PID unavailable' : `PID ${owner.pid}`;

/** How long ago an instance last showed a sign of life. */
export function formatHeartbeatAge(ms: number | null | undefined): string {
  // The negated comparison also catches NaN, which `ms < 0` would let through.
  if (ms == null || !(ms >= 0)) return 'age unavailable';
  if (ms < 5000) return 'active now';
  // Rounded after the unit is chosen, so 59,500 ms reads "60 seconds ago" and 90,000 ms "2 minutes
  // ago".
  return ms < 60_000 ? `${Math.round(ms / 1000)} seconds ago` : `${Math.round(ms / 60_000)} minutes ago`;
}
