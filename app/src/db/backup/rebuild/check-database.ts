import type { Database } from 'better-sqlite3-multiple-ciphers';
import { messageOf } from '../../../shared/errors.ts';
import { openSqliteDatabase } from '../../sqlite-driver.ts';
import { type BackupSourceCounts, compareCounts } from './row-counts.ts';
import { listPlainTables, openUntrustedDatabase, requireTables } from './untrusted-database.ts';

const SCANNED_TABLES = ['cases', 'evidence', 'tasks', 'findings', 'comments'];

export interface RestoredDatabaseCheck {
  /** A note for each table whose number of rows differs from the backup's. */
  readonly countWarnings: readonly string[];
}

/** The last check of a rebuilt database before it becomes the live one. A differing number of rows is only noted. */
export function verifyLiveRestoredDatabase({
  destDb,
  expectedCounts,
  sourcePassphrase,
}: {
  readonly destDb: string;
  readonly expectedCounts: BackupSourceCounts;
  readonly sourcePassphrase: string | null;
}): RestoredDatabaseCheck {
  const db = openSqliteDatabase(destDb, { readonly: true, fileMustExist: true, key: sourcePassphrase });
  try {
    const results = quickCheck(db);
    if (results.length !== 1 || !isOk(results[0])) {
      throw new Error(`Restored database failed quick_check: ${results.join('; ')}`);
    }
    const present = listPlainTables(db);
    for (const table of SCANNED_TABLES) if (present.has(table)) scanTable(db, table);
    return { countWarnings: compareCounts(db, present, expectedCounts) };
  } finally {
    db.close();
  }
}

function scanTable(db: Database, table: string): void {
  try {
    db.prepare(`SELECT id FROM ${table} LIMIT 1`).get();
  } catch (error) {
    throw new Error(`Restored database scan failed on table "${table}": ${messageOf(error)}`, {
      cause: error,
    });
  }
}

/** Throws unless an archive's user database can replace the live one. Unlike the case database, it is used as it is. */
export function validateAuthBackupDatabase(authDbPath: string): void {
  const db = openUntrustedDatabase(authDbPath, { readonly: true });
  try {
    const [result = 'unknown result'] = quickCheck(db);
    if (!isOk(result)) throw new Error(`Auth database failed quick_check: ${result}`);
    requireTables(listPlainTables(db), ['users', 'recovery_codes', 'auth_log'], 'Auth database');
    const foreign = db
      .prepare<[], string>(`
        SELECT type || ' ' || name FROM sqlite_master
        WHERE type NOT IN ('table', 'index') OR sql NOT LIKE 'CREATE TABLE%' AND type = 'table'`)
      .pluck()
      .get();
    if (foreign) throw new Error(`Auth database contains an unexpected ${foreign}.`);
    db.prepare('SELECT id, username, role, is_active FROM users LIMIT 1').get();
  } finally {
    db.close();
  }
}

/** Damage can also end the check itself; the engine's message is then its result. */
function quickCheck(db: Database): unknown[] {
  try {
    return db.prepare('PRAGMA quick_check').pluck().all();
  } catch (error) {
    return [messageOf(error)];
  }
}

const isOk = (result: unknown): boolean => String(result).toLowerCase() === 'ok';
