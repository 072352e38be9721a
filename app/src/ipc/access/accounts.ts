/*
 * Lists, creates, changes and deletes user accounts and resets their passwords. Each change makes
 * its deciding checks and its writes in one immediate transaction, so nothing can alter the
 * accounts between check and write. Passwords are hashed before that transaction opens. Sessions
 * are ended and events logged after it, so a refused change does neither.
 */
import type { UserDatabase } from '../../db/access/user-database.ts';
import type { UserRow } from '../../db/access/user-tables.ts';
import type { UserSummary } from '../../shared/channels/access.ts';
import type { Role } from '../../shared/channels/define.ts';
import { isoNow } from '../../shared/values/time.ts';
import { refusal } from './refusal.ts';
import type { Sessions } from './sessions.ts';
import type { UserFile } from './user-file.ts';

/**
 * `password` is the plain text; only its hash goes into the row.
 */
export interface NewAccount {
  readonly username: string;
  readonly displayName: string;
  readonly password: string;
}

/**
 * An undefined member keeps the stored value. `updateUser` refuses a patch in which all three are
 * undefined.
 */
export interface AccountPatch {
  readonly displayName?: string | undefined;
  readonly role?: Role | undefined;
  readonly isActive?: boolean | undefined;
}

/** As a page sends it. */
type ShownAccount = { readonly [Member in keyof AccountPatch]?: unknown };

/** Account administration. Each change re-checks the administrator under the write lock. */
export interface Accounts {
  hasAnyUsers(): boolean;
  listUsers(): readonly UserSummary[];
  /** The names under which the active administrators sign in. */
  listAdministrators(): readonly string[];
  /** Needs no administrator, but refuses as soon as there is an active account. Returns the new id. */
  createInitialAdmin(account: NewAccount): Promise<number>;
  /** The new user has to choose a password of their own at the first sign-in. Returns the new id. */
  createUser(adminToken: string, account: NewAccount & { readonly role: Role }): Promise<number>;
  /**
   * This and the following answer the account as it was before. `expected` holds what the page showed of it: another
   * administrator's change is not replaced.
   */
  updateUser(adminToken: string, userId: number, patch: AccountPatch, expected?: ShownAccount): UserSummary;
  deleteUser(adminToken: string, userId: number): UserSummary;
  adminResetPassword(adminToken: string, userId: number, password: string): Promise<UserSummary>;
}

export function createAccounts(
  userFile: UserFile,
  sessions: Sessions,
  hashPassword: (password: string) => Promise<string>,
): Accounts {
  return {
    // Goes by active accounts, as does the refusal in `createInitialAdmin`.
    hasAnyUsers: () => userFile.requireUsers().stmtHasActiveUsers.get() === 1,
    listUsers: () => userFile.requireUsers().stmtListUsers.all().map(toSummary),
    listAdministrators: () =>
      userFile
        .requireUsers()
        .stmtListUsers.all()
        .filter(isActiveAdmin)
        .map(({ username }) => username),

    async createInitialAdmin({ username, displayName, password }) {
      const users = userFile.requireUsers();
      // Hashing is asynchronous while the transaction's callback is synchronous, so the hash must
      // be ready first. Another request may create an account during the wait, hence the checks
      // inside the transaction.
      const password_hash = await hashPassword(password);
      const id = users.runImmediateTransaction(() => {
        if (users.stmtHasActiveUsers.get()) throw refusal('Setup already completed.');
        if (users.stmtIsUsernameTaken.get(username)) throw refusal('Username already taken.');
        // The administrator has just chosen this password, so no change is asked for at the first
        // sign-in.
        return insertUser(users, { username, displayName, password_hash, role: 'admin', is_first_login: 0 });
      });
      users.logAuthEvent({ username, event: 'user_created', context: 'role=admin;initial_setup=true' });
      return id;
    },

    async createUser(adminToken, { username, displayName, password, role }) {
      const users = userFile.requireUsers();
      const password_hash = await hashPassword(password);
      const id = users.runImmediateTransaction(() => {
        // Checked after the wait for the hash, so that a session which ended meanwhile creates no
        // account.
        sessions.requireAdmin(adminToken);
        // The name of a deleted user still stands in audit rows, so nobody else may get it.
        if (users.stmtIsUsernameTaken.get(username) || users.stmtIsUsernameRetired.get(username)) {
          throw refusal('Username is unavailable.');
        }
        return insertUser(users, { username, displayName, password_hash, role, is_first_login: 1 });
      });
      users.logAuthEvent({ username, event: 'user_created', context: `role=${role}` });
      return id;
    },

    updateUser(adminToken, userId, patch, expected = {}) {
      const { displayName, role, isActive } = patch;
      const users = userFile.requireUsers();
      const { before, after } = users.runImmediateTransaction(() => {
        sessions.requireAdmin(adminToken);
        const before = requireUser(users, userId);
        if (displayName === undefined && role === undefined && isActive === undefined) {
          throw refusal('Nothing to update.');
        }
        const stored = toSummary(before);
        // If the page showed the display name A and the administrator wants B, a stored A or B
        // passes and a stored C is refused. A member in `expected` that the patch doesn't change
        // must still be as shown; one missing from `expected` isn't compared.
        const isOvertaken = (member: keyof AccountPatch) =>
          member in expected && ![expected[member], patch[member]].includes(stored[member]);
        if ((['displayName', 'role', 'isActive'] as const).some(isOvertaken)) {
          throw refusal(
            'Another administrator has changed this account. Close this dialog and look at it as it is now.',
          );
        }
        // `??` lets an `isActive` of false through, which becomes 0; only a missing member falls
        // back to the stored value.
        const after = {
          id: userId,
          display_name: displayName ?? before.display_name,
          role: role ?? before.role,
          is_active: Number(isActive ?? before.is_active),
          updated_at: isoNow(),
        };
        // Covers demotion and deactivation alike. For an active administrator, `isActive: false`
        // gives `is_active` 0, so another active administrator has to exist. Changes to other
        // accounts skip the query.
        if (isActiveAdmin(before) && !isActiveAdmin(after) && !users.stmtHasOtherActiveAdmin.get(userId)) {
          throw refusal('At least one active administrator account is required.');
        }
        users.stmtUpdateUser.run(after);
        return { before, after };
      });
      // If both the active flag and the role change, the sessions end once, with the reason for
      // the flag. A new display name alone ends none.
      if (after.is_active !== before.is_active) sessions.endSessionsOf(userId, 'account_closed');
      else if (after.role !== before.role) sessions.endSessionsOf(userId, 'role_changed');
      return toSummary(before);
    },

    deleteUser(adminToken, userId) {
      const users = userFile.requireUsers();
      const deleted = users.runImmediateTransaction(() => {
        const admin = sessions.requireAdmin(adminToken);
        // The acting administrator stays behind, so the check for a last administrator in
        // `updateUser` isn't needed here.
        if (admin.userId === userId) throw refusal('You cannot delete your own account.');
        const user = requireUser(users, userId);
        // Retiring the name and deleting the user succeed or fail together. Otherwise `createUser`
        // could give the name to somebody else.
        users.stmtRetireUsername.run(user.username, isoNow(), admin.userId);
        users.stmtDeleteCodes.run(userId);
        users.stmtDeleteUser.run(userId);
        return user;
      });
      sessions.endSessionsOf(userId, 'account_closed');
      return toSummary(deleted);
    },

    async adminResetPassword(adminToken, userId, password) {
      const users = userFile.requireUsers();
      // These first checks spare the hashing for a request that is refused anyway. They are
      // repeated in the transaction, because the session or the account may be gone by the time
      // the hash is ready.
      if (sessions.requireAdmin(adminToken).userId === userId) {
        throw refusal('Use Change Password to change your own password.');
      }
      requireUser(users, userId);
      const password_hash = await hashPassword(password);
      const { admin, user } = users.runImmediateTransaction(() => {
        const admin = sessions.requireAdmin(adminToken);
        const user = requireUser(users, userId);
        // Flags the account as on its first sign-in again, as `createUser` does for a password
        // that an administrator has set.
        users.stmtStorePassword.get({ id: userId, password_hash, is_first_login: 1, updated_at: isoNow() });
        return { admin, user };
      });
      sessions.endSessionsOf(userId, 'password_changed');
      const { username } = admin;
      // The event stands under the administrator's name; the account concerned appears only as the
      // id in the context.
      users.logAuthEvent({ username, event: 'admin_password_reset', context: `uid=${userId}` });
      return toSummary(user);
    },
  };
}

type InsertedUser = Pick<UserRow, 'username' | 'password_hash' | 'is_first_login'> & {
  readonly displayName: string;
  readonly role: Role;
};

/**
 * `columns` already bears the names of the table's columns; only the display name has to be
 * renamed. Both timestamps come from one reading of the clock and are equal in a new row.
 */
function insertUser(users: UserDatabase, { displayName, ...columns }: InsertedUser): number {
  const now = isoNow();
  const row = { ...columns, display_name: displayName, created_at: now, updated_at: now };
  return Number(users.stmtInsertUser.run(row).lastInsertRowid);
}

function requireUser(users: UserDatabase, userId: number): UserRow {
  const user = users.stmtGetUser.get(userId);
  if (!user) throw refusal('User not found.');
  return user;
}

/**
 * Takes a stored row as well as the planned values, so that `updateUser` can compare before and
 * after.
 */
const isActiveAdmin = ({ role, is_active }: Pick<UserRow, 'role' | 'is_active'>): boolean =>
  role === 'admin' && is_active === 1;

/**
 * Members are picked one by one, which keeps the password hash out of what callers receive.
 */
const toSummary = (user: UserRow): UserSummary => ({
  id: user.id,
  username: user.username,
  displayName: user.display_name,
  role: user.role,
  isActive: user.is_active === 1,
  isFirstLogin: user.is_first_login === 1,
  createdAt: user.created_at,
  lastLoginAt: user.last_login_at,
});
