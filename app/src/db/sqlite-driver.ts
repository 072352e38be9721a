import { randomInt } from 'node:crypto';
import Database from 'better-sqlite3-multiple-ciphers';
import { codeOf, QelError } from '../shared/errors.ts';

/** Whether this SQLite build can encrypt. One that can't returns nothing for `PRAGMA cipher`. */
export const supportsEncryption = answersForCipher();

export const driverName = supportsEncryption ? 'sqlite-encrypting' : 'sqlite-plain';

function answersForCipher(): boolean {
  const db = new Database(':memory:');
  try {
    return Boolean(db.pragma('cipher', { simple: true }));
  } finally {
    db.close();
  }
}

export interface OpenOptions {
  readonly readonly?: boolean;
  readonly fileMustExist?: boolean;
  /** The passphrase. An empty string counts as a key. */
  readonly key?: string | null | undefined;
  /** When false, a file opened without a key is not read to validate it. */
  readonly validate?: boolean;
}

/** Opens a database file, and closes it again when it turns out unreadable. */
export function openSqliteDatabase(
  path: string,
  { readonly = false, fileMustExist = false, key, validate = true }: OpenOptions = {},
): Database.Database {
  const db = new Database(path, { readonly, fileMustExist });
  try {
    if (key != null) applyDatabaseKey(db, key);
    else if (validate) validateDatabaseOpen(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Must come before any other statement of the connection. */
export function applyDatabaseKey(db: Database.Database, passphrase: string): Database.Database {
  requireEncryption();
  db.pragma(`key = ${escapePragmaString(passphrase)}`);
  return validateDatabaseOpen(db);
}

/**
 * Re-encrypts the file, or decrypts it with an empty passphrase. The journal mode must be DELETE: rekeying fails in
 * WAL mode.
 */
export function rekeySqliteDatabase(db: Database.Database, passphrase = ''): Database.Database {
  requireEncryption();
  db.pragma(`rekey = ${escapePragmaString(passphrase)}`);
  return validateDatabaseOpen(db);
}

/** Leaves WAL mode, in which a file can't be rekeyed. It fails while anyone else has the database open. */
export function forceDeleteJournalMode(db: Database.Database): void {
  db.pragma('wal_checkpoint(TRUNCATE)');
  const mode = String(db.pragma('journal_mode = DELETE', { simple: true }) ?? '').trim();
  if (mode.toLowerCase() !== 'delete') {
    throw new Error(
      `Unable to leave WAL journal mode before database rekey (current mode: ${mode || 'unknown'}).`,
    );
  }
}

/**
 * Gives a new database an application id, unless another host has just done so. Call it before the database enters WAL mode:
 * after that, its file would get the id only with a checkpoint.
 */
export function identifyNewDatabase(db: Database.Database): void {
  const identify = db.transaction(() => {
    if (db.pragma('application_id', { simple: true })) return;
    db.pragma(`application_id = ${randomInt(1, 2 ** 31)}`);
  });
  identify.immediate();
}

/** Writes the id of such a database again: that puts its first page into the log, which then tells whose it is. */
export function logFirstPage(db: Database.Database): void {
  const id = db.pragma('application_id', { simple: true });
  if (id) db.pragma(`application_id = ${id}`);
}

/** Reads the first page: a wrong key or a file that is no database fails here, not at some later statement. */
export function validateDatabaseOpen(db: Database.Database): Database.Database {
  db.prepare('SELECT count(*) FROM sqlite_master').get();
  return db;
}

/**
 * Settings of every connection that works on the case database. Without recursive triggers an
 * `INSERT OR REPLACE` would pass the guards that forbid to delete a record.
 */
export function prepareConnection(db: Database.Database): void {
  db.pragma(`busy_timeout = ${LONGEST_WAIT_MS}`); // First, because another session may already be writing.
  useWriteAheadLog(db);
  db.pragma('synchronous = NORMAL');
  db.pragma('temp_store = MEMORY');
  db.pragma('foreign_keys = ON');
  db.pragma('recursive_triggers = ON');
  db.pragma('cache_size = -20000');
  db.pragma('secure_delete = ON');
}

const LONGEST_WAIT_MS = 10_000;

/** Retries, because SQLite's busy timeout doesn't cover several sessions switching to WAL at once. */
function useWriteAheadLog(db: Database.Database): void {
  const deadline = performance.now() + LONGEST_WAIT_MS;
  for (;;) {
    try {
      db.pragma('journal_mode = WAL');
      return;
    } catch (error) {
      if (!codeOf(error).startsWith('SQLITE_BUSY') || performance.now() > deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
    }
  }
}

/** SQL text ends at a zero byte, and the resulting syntax error would show the passphrase. */
export function escapePragmaString(value: string): string {
  if (value.includes('\0')) throw new Error('A database passphrase must not contain a zero character.');
  return `'${value.replaceAll("'", "''")}'`;
}

export function requireEncryption(): void {
  if (!supportsEncryption) {
    throw new QelError(
      'QEL_DB_ENCRYPTION_UNAVAILABLE',
      'Database encryption support is unavailable in this build.',
    );
  }
}
