/*
 * Prepares the SQL for accounts, recovery codes, retired usernames and the authentication log on
 * one connection. `openUserDatabase` spreads the result into the object it returns, so each key
 * here becomes a member of `UserDatabase`. SQLite compiles a statement against the existing
 * schema, so `createUserTables` must have run before.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writesTo } from '../table-writes.ts';
import type { AuthEventRow, RecoveryCodeRow, UserRow } from './user-tables.ts';

/**
 * Derived from the function, so a new statement reaches `UserDatabase` without a second
 * declaration.
 */
export type UserStatements = ReturnType<typeof prepareUserStatements>;

/**
 * Username lookups ignore ASCII case, because the columns are declared `COLLATE NOCASE`. The
 * `EXISTS` queries are plucked and yield 1 or 0, not a boolean. `stmtUseCode` repeats the check
 * for an unused code in its `WHERE`, so of two attempts on one code the second changes 0 rows; the
 * caller can tell by the change count. While foreign keys are enforced, an account's codes must be
 * deleted before the account, since `recovery_codes` references it without a delete rule.
 */
export function prepareUserStatements(db: Database) {
  // Inserted accounts name neither `is_active` nor `credential_version`, so both take the table
  // default of 1.
  const users = writesTo<UserRow>(db, 'users');
  return {
    stmtGetUser: db.prepare<[id: number], UserRow>('SELECT * FROM users WHERE id = ?'),
    stmtFindActiveUser: db.prepare<[username: string], UserRow>(
      'SELECT * FROM users WHERE username = ? AND is_active = 1',
    ),
    stmtListUsers: db.prepare<[], UserRow>('SELECT * FROM users ORDER BY id'),
    stmtHasActiveUsers: db
      .prepare<[], number>('SELECT EXISTS (SELECT 1 FROM users WHERE is_active = 1)')
      .pluck(),
    stmtHasOtherActiveAdmin: db
      .prepare<[id: number], number>(
        "SELECT EXISTS (SELECT 1 FROM users WHERE role = 'admin' AND is_active = 1 AND id <> ?)",
      )
      .pluck(),
    stmtIsUsernameTaken: db
      .prepare<[username: string], number>('SELECT EXISTS (SELECT 1 FROM users WHERE username = ?)')
      .pluck(),
    stmtIsUsernameRetired: db
      .prepare<[username: string], number>(
        'SELECT EXISTS (SELECT 1 FROM retired_usernames WHERE username = ?)',
      )
      .pluck(),

    stmtInsertUser: users.insert([
      'username',
      'display_name',
      'role',
      'password_hash',
      'is_first_login',
      'created_at',
      'updated_at',
    ]),
    stmtUpdateUser: users.update({ by: ['id'], set: ['display_name', 'role', 'is_active', 'updated_at'] }),
    stmtRecordSignIn: users.update({ by: ['id'], set: ['last_login_at', 'updated_at'] }),
    /** Returns the new credential version. */
    stmtStorePassword: db
      .prepare<[Pick<UserRow, 'id' | 'password_hash' | 'is_first_login' | 'updated_at'>], number>(`
        UPDATE users
        SET password_hash = :password_hash, credential_version = credential_version + 1,
          is_first_login = :is_first_login, updated_at = :updated_at
        WHERE id = :id RETURNING credential_version`)
      .pluck(),
    /** A first administrator may have taken a name that was retired before. */
    stmtRetireUsername: db.prepare<[username: string, deleted_at: string, deleted_by_user_id: number]>(
      'INSERT OR REPLACE INTO retired_usernames (username, deleted_at, deleted_by_user_id) VALUES (?, ?, ?)',
    ),
    stmtDeleteUser: db.prepare<[id: number]>('DELETE FROM users WHERE id = ?'),

    stmtListUnusedCodes: db.prepare<[user_id: number], RecoveryCodeRow>(
      'SELECT * FROM recovery_codes WHERE user_id = ? AND used_at IS NULL ORDER BY id',
    ),
    stmtInsertCode: writesTo<RecoveryCodeRow>(db, 'recovery_codes').insert([
      'user_id',
      'code_hash',
      'label',
      'created_at',
    ]),
    stmtUseCode: db.prepare<[used_at: string, id: number]>(
      'UPDATE recovery_codes SET used_at = ? WHERE id = ? AND used_at IS NULL',
    ),
    stmtDeleteUnusedCodes: db.prepare<[user_id: number]>(
      'DELETE FROM recovery_codes WHERE user_id = ? AND used_at IS NULL',
    ),
    stmtDeleteCodes: db.prepare<[user_id: number]>('DELETE FROM recovery_codes WHERE user_id = ?'),
    stmtSetRecoveryRenewal: users.update({
      by: ['id'],
      set: ['recovery_renewal_required', 'recovery_generation'],
    }),

    stmtInsertAuthEvent: writesTo<AuthEventRow>(db, 'auth_log').insert([
      'username',
      'event',
      'context',
      'created_at',
    ]),
  };
}
