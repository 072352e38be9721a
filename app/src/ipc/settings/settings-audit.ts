import type { AuditLog, AuditLogEntry } from '../../db/workstream/audit-log.ts';
import { messageOf } from '../../shared/errors.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('settings');

/**
 * Audits a change made outside the database, such as a new logo. Returns whether the row was written; it never
 * throws, because the change has already happened.
 */
export function writeSettingsAudit(
  ensureDb: () => Pick<AuditLog, 'addLog'>,
  entry: Omit<AuditLogEntry, 'caseId'>,
): boolean {
  try {
    ensureDb().addLog({ level: 'Audit', ...entry });
    return true;
  } catch (error) {
    const { category, message } = entry;
    log.warn('Could not write settings audit log.', { category, message, error: messageOf(error) });
    return false;
  }
}
