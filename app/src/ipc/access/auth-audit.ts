import type { QelDb } from '../../db/qel-db.ts';
import type { AuditLogEntry } from '../../db/workstream/audit-log.ts';
import { codeOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('auth');

const RETRY_MS = 1000;

type AuthEntry = Pick<AuditLogEntry, 'level' | 'actor' | 'message' | 'meta'>;

/** Writes who signs in, and what becomes of accounts, into the audit log of the case database. */
export interface AuthAudit {
  /** Never throws. During maintenance the row waits, and is written with `occurredAt` when the lock ends. */
  writeAuthSystemLog(entry: AuthEntry): void;
  /** Writes the waiting rows now, unless maintenance still holds the database. Call before the process ends. */
  writeWaiting(): void;
  /** Call before moving or replacing the database; the next row reopens it. */
  closeSystemLogDb(): void;
}

export interface AuthAuditNeeds {
  /**
   * Opens the case database on a connection of its own. It must refuse while a restore or other maintenance
   * owns the file, and while the passphrase is missing.
   */
  readonly openSystemLogDb: () => Pick<QelDb, 'db' | 'addLog'>;
  readonly isCorruptDbRecoveryPending: () => boolean;
  /** Whether a worker holds the write lock for seconds. A host that waited for it could answer nobody. */
  readonly isDatabaseBusy?: () => boolean;
}

export function createAuthAudit({
  openSystemLogDb,
  isCorruptDbRecoveryPending,
  isDatabaseBusy = () => false,
}: AuthAuditNeeds): AuthAudit {
  let systemLog: ReturnType<typeof openSystemLogDb> | undefined;
  const waiting: AuthEntry[] = [];
  let retry: NodeJS.Timeout | undefined;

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

  /** Returns false, and writes nothing, while maintenance or a worker holds the database. */
  function write(entry: AuthEntry): boolean {
    if (isDatabaseBusy()) return false;
    const { level, actor, message } = entry;
    if (isHeldBack({ level, actor, message })) return true;
    try {
      systemLog ??= openSystemLogDb();
    } catch (error) {
      if (codeOf(error) === 'QEL_WORKSPACE_MAINTENANCE_ACTIVE') return false;
      log.warn('Could not open case DB for auth system logs.', error);
      return true;
    }
    try {
      systemLog.addLog({ ...entry, category: 'Authentication' });
    } catch (error) {
      log.warn(`Failed to write auth system log: ${message}`, error);
    }
    return true;
  }

  function writeWaiting(): void {
    clearTimeout(retry);
    while (waiting[0] && write(waiting[0])) waiting.shift();
    if (waiting.length) retry = setTimeout(writeWaiting, RETRY_MS).unref();
  }

  return {
    writeAuthSystemLog(entry) {
      writeWaiting();
      if (!waiting.length && write(entry)) return;
      waiting.push({ ...entry, meta: { ...readRecord(entry.meta), occurredAt: isoNow() } });
      writeWaiting();
    },

    writeWaiting,

    closeSystemLogDb() {
      systemLog?.db.close();
      systemLog = undefined;
    },
  };
}
