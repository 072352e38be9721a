import type { Database } from 'better-sqlite3-multiple-ciphers';
import { type OpenOptions, openSqliteDatabase } from '../../sqlite-driver.ts';

/** Opens a database that came with an archive. Nothing in its schema may run: no trigger, view or function. */
export function openUntrustedDatabase(path: string, options: OpenOptions = {}): Database {
  const db = openSqliteDatabase(path, { ...options, fileMustExist: true });
  distrustSchema(db);
  return db;
}

/**
 * Don't turn `writable_schema` on as well: while it is off, SQLite checks that an object is what its name and type say.
 */
export function distrustSchema(db: Database): void {
  db.pragma('trusted_schema = OFF');
  db.pragma('cell_size_check = ON');
}

/** The tables that hold their own rows. To read a view or a virtual table would run code of the file. */
export const listPlainTables = (db: Database, schema = 'main'): ReadonlySet<string> =>
  new Set(
    db
      .prepare<[], string>(
        `SELECT name FROM ${schema}.sqlite_master WHERE type = 'table' AND sql LIKE 'CREATE TABLE%'`,
      )
      .pluck()
      .all(),
  );

/** Throws at the first table that is missing. `owner` begins the message. */
export function requireTables(
  present: ReadonlySet<string>,
  required: readonly string[],
  owner: string,
): void {
  const missing = required.find((table) => !present.has(table));
  if (missing) throw new Error(`${owner} is missing required table: ${missing}`);
}
