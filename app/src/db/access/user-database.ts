import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isoNow } from '../../shared/values/time.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { openSqliteDatabase, prepareConnection } from '../sqlite-driver.ts';
import { prepareUserStatements, type UserStatements } from './user-statements.ts';
import { createUserTables } from './user-tables.ts';

const log = logFor('auth');

export interface AuthEvent {
  readonly username: string;
  readonly event:
    | 'user_created'
    | 'login_success'
    | 'login_fail'
    | 'password_changed'
    | 'admin_password_reset'
    | 'recovery_code_used'
    | 'recovery_fail'
    | 'recovery_codes_acknowledged';
  readonly context?: string;
}

/** The accounts, which the host processes of all Windows users of a workspace share. */
export interface UserDatabase extends UserStatements {
  readonly db: Database;
  /** Runs synchronous work under the write lock, so that what it reads stays true; a throw undoes it. */
  runImmediateTransaction<Result>(work: () => Result): Result;
  /** Never throws. */
  logAuthEvent(event: AuthEvent): void;
}

export function openUserDatabase(path: string): UserDatabase {
  mkdirSync(dirname(path), { recursive: true });
  const db = openSqliteDatabase(path);
  try {
    prepareConnection(db);
    // After a power cut no used recovery code and no replaced password may come back.
    db.pragma('synchronous = FULL');
    db.transaction(createUserTables).immediate(db);
    return build(db);
  } catch (error) {
    db.close();
    throw error;
  }
}

function build(db: Database): UserDatabase {
  const statements = prepareUserStatements(db);
  const run = db.transaction((work: () => unknown) => work());
  return Object.freeze({
    db,
    ...statements,
    runImmediateTransaction: run.immediate as UserDatabase['runImmediateTransaction'],
    logAuthEvent({ username, event, context }) {
      try {
        const row = { username: username || null, event, context: context ?? null, created_at: isoNow() };
        statements.stmtInsertAuthEvent.run(row);
      } catch (error) {
        log.warn('Could not record an authentication event.', error);
      }
    },
  } satisfies UserDatabase);
}
