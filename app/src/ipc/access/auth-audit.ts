import type { QelDb } from '../../db/qel-db.ts';
import type { AuditLogEntry } from '../../db/workstream/audit-log.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('auth');

/** Writes who signs in, and what becomes of accounts, into the audit log of the case database. */
export interface AuthAudit {
  /** Never fails what it reports. */
  writeAuthSystemLog(entry: Pick<AuditLogEntry, 'level' | 'actor' | 'message' | 'meta'>): void;
  /** Whoever moves or replaces the database calls this first; the next row opens it again. */
  closeSystemLogDb(): void;
}

export interface AuthAuditNeeds {
  /**
   * Opens the case database on a connection of its own. It must refuse while a restore or other maintenance
   * owns the file, and while the passphrase is missing.
   */
  readonly openSystemLogDb: () => Pick<QelDb, 'db' | 'addLog'>;
  readonly isCorruptDbRecoveryPending: () => boolean;
}

export function createAuthAudit({ openSystemLogDb, isCorruptDbRecoveryPending }: AuthAuditNeeds): AuthAudit {
  let systemLog: ReturnType<typeof openSystemLogDb> | undefined;

  function isHeldBack(entry: object): boolean {
    try {
      if (!isCorruptDbRecoveryPending()) return false;
      log.info(
        'Skipped case-database auth audit while corrupt database recovery acknowledgement is pending.',
        entry,
      );
    } catch (error) {
      log.warn('Could not determine corrupt database recovery state for an auth audit write.', error);
    }
    return true;
  }

  return {
    writeAuthSystemLog(entry) {
      const { level, actor, message } = entry;
      if (isHeldBack({ level, actor, message })) return;
      try {
        systemLog ??= openSystemLogDb();
      } catch (error) {
        log.warn('Could not open case DB for auth system logs.', error);
        return;
      }
      try {
        systemLog.addLog({ ...entry, category: 'Authentication' });
      } catch (error) {
        log.warn(`Failed to write auth system log: ${message}`, error);
      }
    },

    closeSystemLogDb() {
      systemLog?.db.close();
      systemLog = undefined;
    },
  };
}
