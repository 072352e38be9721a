/*
 * Answers the channels through which administrators list, create, change and delete accounts and
 * reset passwords. Each handler asks for an administrator's session first, and input from the page
 * is read into checked values before it reaches `authDb`. The handlers that alter an existing
 * account then cancel its pending file checks and write the audit row after that. Whatever throws
 * before the account has changed therefore leaves no cancelled checks and no audit row.
 */
import { accessChannels, type UserSummary } from '../../shared/channels/access.ts';
import type { SessionRecord } from '../../shared/session.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { readAccountRole, readDisplayName, readNewPassword, readUsername } from './account-fields.ts';
import type { AccountPatch } from './accounts.ts';
import type { AuthHandlerNeeds } from './auth-handlers.ts';
import { getActorLabel } from './ipc-auth.ts';
import { cancelPendingIntegrityChecks } from './pending-checks.ts';
import { refusal } from './refusal.ts';
import type { AttachSignInHandlers } from './sign-in-door.ts';

/** What administrators do with the accounts of others. */
export function attachUserAdministrationHandlers(
  attach: AttachSignInHandlers,
  { authDb, authAudit, pendingChecks }: AuthHandlerNeeds,
): void {
  const writeAudit = (admin: SessionRecord, message: string, meta: object) =>
    authAudit.writeAuthSystemLog({ level: 'Audit', actor: getActorLabel(admin), message, meta });

  // Called once the account has changed. If a registry fails, the change stands, and the answer
  // carries `cleanupIncomplete` beside `ok: true`.
  const cancelChecksOf = (userId: number) =>
    cancelPendingIntegrityChecks(pendingChecks, (registry) => registry.cancelUser(userId));

  attach(accessChannels, {
    'auth:listUsers': (_payload, { token }) => {
      authDb.requireAdmin(token);
      return { ok: true, users: authDb.listUsers() };
    },

    'auth:createUser': async (payload, { token }) => {
      const admin = authDb.requireAdmin(token);
      const typedName = readText(payload.username);
      // A missing name gets its own message before `readUsername` judges the form; the password
      // below is treated alike.
      if (!typedName) throw refusal('Username is required.');
      const username = readUsername(typedName);
      const displayName = readDisplayName(payload.displayName);
      const role = readAccountRole(payload.role);
      if (!payload.password) throw refusal('Password is required.');
      const password = readNewPassword(payload.password);
      const userId = await authDb.createUser(token, { username, displayName, role, password });
      // The message shows the name as it was typed, the details the one under which the account is
      // stored.
      writeAudit(admin, `User account created: ${typedName}`, { userId, username, role });
      return { ok: true, userId };
    },

    'auth:updateUser': async (payload, { token }) => {
      const admin = authDb.requireAdmin(token);
      const userId = readUserId(payload.userId);
      const { displayName, role, isActive, expected } = readRecord(payload.patch);
      // `undefined` means that a field stays as it is: `{ role: 'officer' }` leaves the name and
      // the active state alone. Other members, such as an `email`, are dropped here and never
      // reach the database.
      const patch = {
        displayName: displayName === undefined ? undefined : readDisplayName(displayName),
        role: role === undefined ? undefined : readAccountRole(role),
        isActive: isActive === undefined ? undefined : Boolean(isActive),
      };
      // Only deactivating is refused here; administrators may send other changes to their own
      // account.
      if (patch.isActive === false && userId === admin.userId) {
        throw refusal('You cannot deactivate your own account.');
      }
      // Returns the account as it was before the change, which `changesOf` needs for the
      // comparison.
      const before = authDb.updateUser(token, userId, patch, readRecord(expected));
      const cancelled = await cancelChecksOf(userId);
      const { username } = before;
      const changes = changesOf(before, patch);
      // If no field differs, no audit row is written, though the pending checks have been
      // cancelled by then.
      if (changes.length)
        writeAudit(admin, `User account updated: ${username}`, { userId, username, changes });
      return { ok: true, ...cancelled };
    },

    'auth:deleteUser': async (payload, { token }) => {
      const admin = authDb.requireAdmin(token);
      const userId = readUserId(payload.userId);
      // The names come from the deletion itself, because the answer and the audit row need them
      // when the account is gone.
      const { username, displayName } = authDb.deleteUser(token, userId);
      const cancelled = await cancelChecksOf(userId);
      const meta = { deletedUserId: userId, deletedUsername: username, adminId: admin.userId };
      writeAudit(admin, `User account deleted: ${username}`, meta);
      return { ok: true, displayName, ...cancelled };
    },

    'auth:adminResetPassword': async (payload, { token }) => {
      const admin = authDb.requireAdmin(token);
      const password = readNewPassword(payload.newPassword);
      const userId = readUserId(payload.userId);
      const { username } = await authDb.adminResetPassword(token, userId, password);
      const cancelled = await cancelChecksOf(userId);
      writeAudit(admin, `User password reset by administrator: ${username}`, { userId, username });
      return { ok: true, ...cancelled };
    },

    'auth:getDbPath': (_payload, { token }) => {
      authDb.requireAdmin(token);
      return { ok: true, path: authDb.getStoredAuthDbPath() };
    },
  });
}

/**
 * The active state is labelled `account`, to go with the words of `wordOf`: a change from true to
 * false is logged as `account`, before `active`, after `deactivated`.
 */
const FIELD_LABELS = { displayName: 'display name', role: 'role', isActive: 'account' } as const;
const wordOf = (value: string | boolean) =>
  typeof value === 'string' ? value : value ? 'active' : 'deactivated';

/** What the audit log tells of an update: only what differs. */
const changesOf = (before: UserSummary, patch: AccountPatch) =>
  (['displayName', 'role', 'isActive'] as const).flatMap((field) =>
    patch[field] === undefined || patch[field] === before[field]
      ? []
      : [{ field, label: FIELD_LABELS[field], before: wordOf(before[field]), after: wordOf(patch[field]) }],
  );

function readUserId(given: unknown): number {
  // Zero is refused like an unreadable id, as both are falsy.
  const userId = readId(given);
  if (!userId) throw refusal('Invalid user id.');
  return userId;
}
