import type { Database } from 'better-sqlite3-multiple-ciphers';

export interface UserRow {
  readonly id: number;
  /** Trimmed and in lower case. */
  readonly username: string;
  readonly display_name: string;
  readonly role: string;
  readonly password_hash: string;
  /** Incremented with every new password, which ends the old password's sessions in every process. */
  readonly credential_version: number;
  readonly recovery_renewal_required: number;
  /** Identifies the set of recovery codes that the user hasn't yet confirmed as saved. */
  readonly recovery_generation: string | null;
  readonly is_active: number;
  readonly is_first_login: number;
  readonly created_at: string;
  readonly updated_at: string;
  readonly last_login_at: string | null;
}

export interface RecoveryCodeRow {
  readonly id: number;
  readonly user_id: number;
  readonly code_hash: string;
  readonly label: string | null;
  readonly created_at: string;
  readonly used_at: string | null;
}

export interface AuthEventRow {
  readonly id: number;
  readonly username: string | null;
  readonly event: string;
  readonly context: string | null;
  readonly created_at: string;
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS users (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    username TEXT NOT NULL UNIQUE COLLATE NOCASE,
    display_name TEXT NOT NULL,
    role TEXT NOT NULL DEFAULT 'officer',
    password_hash TEXT NOT NULL,
    credential_version INTEGER NOT NULL DEFAULT 1,
    recovery_renewal_required INTEGER NOT NULL DEFAULT 0,
    recovery_generation TEXT,
    is_active INTEGER NOT NULL DEFAULT 1,
    is_first_login INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    last_login_at TEXT
  );
  CREATE TABLE IF NOT EXISTS recovery_codes (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id INTEGER NOT NULL REFERENCES users (id),
    code_hash TEXT NOT NULL,
    label TEXT,
    created_at TEXT NOT NULL,
    used_at TEXT
  );
  CREATE TABLE IF NOT EXISTS auth_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    username TEXT,
    event TEXT NOT NULL,
    context TEXT,
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS retired_usernames (
    username TEXT PRIMARY KEY COLLATE NOCASE,
    deleted_at TEXT NOT NULL,
    deleted_by_user_id INTEGER REFERENCES users (id) ON DELETE SET NULL
  );`;

/** Columns that accounts of earlier versions lack. */
const ADDED_USER_COLUMNS = {
  credential_version: 'INTEGER NOT NULL DEFAULT 1',
  recovery_renewal_required: 'INTEGER NOT NULL DEFAULT 0',
  recovery_generation: 'TEXT',
};

/** Migrates a user database to the current schema. Call it under the write lock, since other hosts may do the same. */
export function createUserTables(db: Database): void {
  db.exec(TABLES);
  const present = new Set(db.prepare("SELECT name FROM pragma_table_info('users')").pluck().all());
  for (const [column, type] of Object.entries(ADDED_USER_COLUMNS)) {
    if (!present.has(column)) db.exec(`ALTER TABLE users ADD COLUMN ${column} ${type}`);
  }
}
