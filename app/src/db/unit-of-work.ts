import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isoNow } from '../shared/values/time.ts';
import { type ConcurrentChanges, createConcurrentChanges } from './changed-meanwhile.ts';
import type { PurgeAuthorization } from './forensic-integrity-triggers.ts';
import { type CaseMutability, createMutabilityRules, type MutabilityRules } from './mutability.ts';
import { createOwnLogRows, type OwnLogRows } from './own-log-rows.ts';
import type { Statements } from './prepared-statements.ts';
import {
  type AuditCategory,
  type AuditLevel,
  type AuditLog,
  createAuditLog,
} from './workstream/audit-log.ts';

/** What a change has done, and the audit row that says so. */
export interface CaseChange<Result> {
  readonly result: Result;
  readonly message: string;
  readonly meta?: object;
}

/** Returned by work that found nothing to change. If the work has written after all, the transaction throws. */
export interface Unchanged<Result> {
  readonly result: Result;
  readonly message?: never;
}

export interface ChangeOptions extends CaseMutability {
  readonly category: AuditCategory;
  /** Defaults to `Audit`. */
  readonly level?: AuditLevel | undefined;
}

/**
 * Each runs synchronous work in one transaction; a throw rolls it back. All but `unaudited` throw if the work has
 * written rows but none to the audit log. A nested call joins the outer transaction, which decides whether it needs
 * an audit row and when the write lock is taken.
 */
export interface Transactions {
  /** For reads that must agree. A write in it fails at once, instead of waiting, while another session writes. */
  runTransaction<Result>(work: () => Result): Result;
  /** Takes the write lock at once, so that what the work reads stays true until it writes. */
  runImmediateTransaction<Result>(work: () => Result): Result;
  /**
   * Commits with a full sync, so that a power cut can't undo the registration of a file. Other transactions may lose
   * their last commits. It can't be nested.
   */
  runDurableTransaction<Result>(work: () => Result): Result;
  /** May delete what the integrity triggers otherwise keep. */
  runPurgeTransaction<Result>(work: () => Result): Result;
  /** As `runImmediateTransaction`, for changes that need no audit row. The reason is for readers of the code. */
  unaudited<Result>(reason: string, work: () => Result): Result;
  /** Throws outside a transaction. For writes that leave their audit row to the caller. */
  assertInTransaction(): void;
}

/** What the repositories of an open case database share. */
export interface CaseUnit extends Transactions, MutabilityRules, AuditLog, ConcurrentChanges {
  /** For SQL that one repository alone needs. */
  readonly db: Database;
  readonly statements: Statements;
  readonly ownLogRows: OwnLogRows;
  /**
   * Runs one change of a case in one transaction: refuses a read-only case, does the work, updates the case's
   * `updated_at` and writes the audit row. A throw rolls everything back.
   */
  changeCase<Result>(
    caseId: number,
    actor: string | undefined,
    options: ChangeOptions,
    work: (now: string) => CaseChange<Result> | Unchanged<Result>,
  ): Result;
}

export function createCaseUnit(db: Database, statements: Statements, purge: PurgeAuthorization): CaseUnit {
  const ownLogRows = createOwnLogRows();
  const transactions = createTransactions(db, purge, ownLogRows);
  const rules = createMutabilityRules(db, statements);
  const auditLog = createAuditLog(statements, transactions.runImmediateTransaction);
  return Object.freeze({
    db,
    statements,
    ownLogRows,
    ...transactions,
    ...rules,
    ...auditLog,
    ...createConcurrentChanges(db, ownLogRows),
    changeCase: (caseId, actor, { requireEditable, category, level = 'Audit' }, work) =>
      transactions.runImmediateTransaction(() => {
        rules.assertCaseMutable(caseId, { requireEditable });
        const now = isoNow();
        const change = work(now);
        if (change.message !== undefined) {
          statements.stmtTouchCase.run({ id: caseId, updated_at: now });
          auditLog.addLog({ level, category, caseId, actor, message: change.message, meta: change.meta });
        }
        return change.result;
      }),
  } satisfies CaseUnit);
}

function createTransactions(db: Database, purge: PurgeAuthorization, ownLogRows: OwnLogRows): Transactions {
  type Run = <Result>(work: () => Result) => Result;
  // One reusable wrapper: creating one takes longer than a small change.
  const run = db.transaction((work: () => unknown) => work());
  const [runDeferred, runImmediate] = [run.deferred as Run, run.immediate as Run];
  // Counts every inserted, updated or deleted row, also those of triggers, cascades, temporary tables and nested
  // transactions that were rolled back. Changes of the schema don't count.
  const totalChanges = db.prepare<[], number>('SELECT total_changes()').pluck();
  const newestLogId = db.prepare<[], number>('SELECT coalesce(max(id), 0) FROM logs').pluck();

  /** Only the outermost transaction is checked: what is nested in it may share its audit row. */
  function runOutermost<Result>(open: Run, work: () => Result, { needsAuditRow = true } = {}): Result {
    if (db.inTransaction) return open(work);
    const rows = { after: 0, last: 0 };
    const result = open(() => {
      const changes = totalChanges.get();
      rows.after = Number(newestLogId.get());
      const answer = work();
      rows.last = Number(newestLogId.get());
      // Not just another row: a purge deletes audit rows, too.
      if (needsAuditRow && totalChanges.get() !== changes && rows.last <= rows.after) {
        throw new Error('Records were changed without an audit row.');
      }
      return answer;
    });
    ownLogRows.add(rows); // Nobody else could write meanwhile.
    return result;
  }

  const runImmediateTransaction: Run = (work) => runOutermost(runImmediate, work);
  return {
    runTransaction: (work) => runOutermost(runDeferred, work),
    runImmediateTransaction,
    runDurableTransaction(work) {
      db.pragma('synchronous = FULL');
      try {
        return runImmediateTransaction(work);
      } finally {
        db.pragma('synchronous = NORMAL');
      }
    },
    runPurgeTransaction: (work) => purge.run(() => runImmediateTransaction(work)),
    unaudited: (_reason, work) => runOutermost(runImmediate, work, { needsAuditRow: false }),
    assertInTransaction() {
      if (!db.inTransaction) throw new Error('This change needs a transaction with its audit row.');
    },
  };
}
