import type { Database } from 'better-sqlite3-multiple-ciphers';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { lockCaseDatabaseSession } from './encryption/runtime-passphrase.ts';

const log = logFor('ipc');

export type CloseStage = 'auth_audit_close' | 'wal_checkpoint' | 'journal_mode_delete' | 'case_db_close';

export interface LiveCloseResult {
  readonly ok: boolean;
  readonly caseDbClosed: boolean;
  readonly failures: readonly { readonly stage: CloseStage; readonly error: unknown }[];
}

/**
 * Closes every handle on the case database and checkpoints it into one file. Each step is tried even if an earlier
 * one fails.
 */
export function closeLiveCaseDbHandles(
  caseDb: Database | undefined,
  closeSystemLogDb: () => void,
): LiveCloseResult {
  const failures: { stage: CloseStage; error: unknown }[] = [];
  function attempt(stage: CloseStage, step: () => unknown): void {
    try {
      step();
    } catch (error) {
      failures.push({ stage, error });
    }
  }
  attempt('auth_audit_close', closeSystemLogDb);
  if (caseDb) {
    attempt('wal_checkpoint', () => {
      caseDb.pragma('busy_timeout = 500'); // A short timeout: another user's long transaction would freeze this host.
      caseDb.pragma('wal_checkpoint(TRUNCATE)');
    });
    // SQLite refuses it while another Windows user has the database open.
    attempt('journal_mode_delete', () => caseDb.pragma('journal_mode = DELETE'));
    attempt('case_db_close', () => caseDb.close());
  }
  return { ok: !failures.length, caseDbClosed: !caseDb?.open, failures };
}

/**
 * Closes the case database and forgets its passphrase. Fails only if a connection stays open. A failed checkpoint is
 * tolerated: SQLite can't do one while another Windows user has the file open.
 */
export function closeAndLockCaseDb(close: () => Pick<LiveCloseResult, 'failures'>, before: string): void {
  const { failures } = close();
  for (const { stage, error } of failures)
    log.warn(`A step of closing failed before ${before}: ${stage}`, error);
  if (failures.some(({ stage }) => stage === 'auth_audit_close' || stage === 'case_db_close')) {
    throw new QelError('QEL_DB_CLOSE_FAILED', `QEL could not close the case database before ${before}.`);
  }
  lockCaseDatabaseSession();
}

export const closeFailed = ({ caseDbClosed, failures }: LiveCloseResult): QelError => {
  const stages = failures.map(({ stage, error }) => ({
    stage,
    code: codeOf(error),
    error: messageOf(error),
  }));
  return new QelError(
    'QEL_DB_CLOSE_FAILED',
    'QEL could not close every live database handle before maintenance. Close every other QEL window and try again.',
    { caseDbClosed, details: { caseDbClosed, stages } },
  );
};
