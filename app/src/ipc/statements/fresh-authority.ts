import type { QelDb } from '../../db/qel-db.ts';
import { QelError } from '../../shared/errors.ts';
import type { Call } from '../access/call.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';

/** Binds the work on a statement's files to the user and the database that it began with. */
export interface StatementAuthority {
  readonly db: QelDb;
  readonly dataDir: string;
  /** Repeats every check after long work. */
  revalidate(): Promise<unknown>;
  /** Runs right before an irreversible step. Returns the actor for the record and its audit row. */
  assertCurrent(): { readonly actor: string };
}

export function freshAuthority(
  { caseDb, dataDir }: { readonly caseDb: Pick<CaseDatabase, 'ensureDb'>; readonly dataDir: string },
  call: Call,
): StatementAuthority {
  const db = caseDb.ensureDb();
  function assertCurrent() {
    const fresh = call.assertCurrent();
    if (caseDb.ensureDb() === db) return fresh;
    const message = 'The Statement workspace changed during the action. Reload it and try again.';
    throw new QelError('QEL_STATEMENT_WORKSPACE_CHANGED', message);
  }
  return { db, dataDir, assertCurrent, revalidate: () => call.revalidate().then(assertCurrent) };
}
