import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isoNow } from '../shared/values/time.ts';
import type { PurgeAuthorization } from './forensic-integrity-triggers.ts';
import { type CaseMutability, createMutabilityRules, type MutabilityRules } from './mutability.ts';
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

/** Returned by work that found nothing to change. If the work has written after all, `changeCase` throws. */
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
 * Each runs synchronous work in one transaction; a throw rolls it back. A nested call joins the outer transaction,
 * which decides when the write lock is taken.
 */
export interface Transactions {
  /** Takes the write lock at the first write. */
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
}

/** What the repositories of an open case database share. */
export interface CaseUnit extends Transactions, MutabilityRules, AuditLog {
  /** For SQL that one repository alone needs. */
  readonly db: Database;
  readonly statements: Statements;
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
  const transactions = createTransactions(db, purge);
  const rules = createMutabilityRules(db, statements);
  const auditLog = createAuditLog(statements, transactions.runImmediateTransaction);
  const totalChanges = db.prepare<[], number>('SELECT total_changes()').pluck();
  return Object.freeze({
    db,
    statements,
    ...transactions,
    ...rules,
    ...auditLog,
    changeCase: (caseId, actor, { requireEditable, category, level = 'Audit' }, work) =>
      transactions.runImmediateTransaction(() => {
        rules.assertCaseMutable(caseId, { requireEditable });
        const now = isoNow();
        const changesBefore = totalChanges.get();
        const change = work(now);
        if (change.message === undefined) {
          if (totalChanges.get() !== changesBefore)
            throw new Error('A case was changed without an audit row.');
        } else {
          statements.stmtTouchCase.run({ id: caseId, updated_at: now });
          auditLog.addLog({ level, category, caseId, actor, message: change.message, meta: change.meta });
        }
        return change.result;
      }),
  } satisfies CaseUnit);
}

function createTransactions(db: Database, purge: PurgeAuthorization): Transactions {
  // One reusable wrapper: creating one takes longer than a small change.
  const run = db.transaction((work: () => unknown) => work());
  const runTransaction = run.deferred as Transactions['runTransaction'];
  return {
    runTransaction,
    runImmediateTransaction: run.immediate as Transactions['runImmediateTransaction'],
    runDurableTransaction(work) {
      db.pragma('synchronous = FULL');
      try {
        return (run.immediate as Transactions['runImmediateTransaction'])(work);
      } finally {
        db.pragma('synchronous = NORMAL');
      }
    },
    runPurgeTransaction: (work) => purge.run(() => runTransaction(work)),
  };
}
