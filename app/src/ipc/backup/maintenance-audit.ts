import type { AuditLogEntry } from '../../db/workstream/audit-log.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';

/** Records maintenance that has been done by now, so a failure to write the row is only logged. */
export function writeMaintenanceAudit(
  { ensureDb }: Pick<CaseDatabase, 'ensureDb'>,
  entry: Pick<AuditLogEntry, 'level' | 'actor' | 'meta'> & { readonly message: string },
): void {
  try {
    ensureDb().addLog({ level: 'Audit', category: 'System', caseId: null, ...entry });
  } catch (error) {
    logFor('ipc').warn(`The audit log lacks a row: ${entry.message}`, error);
  }
}
