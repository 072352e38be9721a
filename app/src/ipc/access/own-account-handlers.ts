/*
 * Answers the channels on which users look after their own session, password and recovery codes.
 * Each handler works from the token of its request and leaves the lookup to authDb; the ones that
 * change credentials verify the current password first, then make the change and write the audit
 * entry last. A failed check is thrown as a refusal, so nothing after it runs.
 */
import { accessChannels } from '../../shared/channels/access.ts';
import type { SessionRecord } from '../../shared/session.ts';
import { readText } from '../../shared/values/read.ts';
import { readNewPassword, readPassword } from './account-fields.ts';
import type { AuthHandlerNeeds } from './auth-handlers.ts';
import { getActorLabel } from './ipc-auth.ts';
import { cancelPendingIntegrityChecks } from './pending-checks.ts';
import { refusal, refused } from './refusal.ts';
import type { AttachSignInHandlers } from './sign-in-door.ts';

/** What signed-in users do with their session, their password and their recovery codes. */
export function attachOwnAccountHandlers(
  attach: AttachSignInHandlers,
  { authDb, authAudit, pendingChecks }: AuthHandlerNeeds,
): void {
  /**
   * Skipped for a forced change: the user signed in with a recovery code, or with a password that an administrator
   * set.
   */
  async function checkCurrentPassword(session: SessionRecord, given: unknown): Promise<void> {
    const password = readPassword(given);
    // Only a missing password is excused by a forced change. One that is given is verified even
    // then, and a wrong one is refused.
    if (!password && session.requirePasswordChange) return;
    if (!password) throw refusal('Current password is required.');
    if (!(await authDb.verifyPasswordOnlyForUser(session.userId, password))) {
      throw refusal('Current password is incorrect.');
    }
  }

  attach(accessChannels, {
    'auth:getSession': (_payload, { token }) => {
      const session = authDb.getSessionInfo(token);
      if (session) return { ok: true, session };
      // When the session is gone, the page is told why if a reason is still known. This is an
      // answer rather than a refusal, so the page can ask at any time.
      const reason = authDb.getSessionEnd(token);
      return reason ? { ok: false, reason } : { ok: false };
    },

    'auth:touch': (_payload, { token }) => {
      const session = authDb.touchSession(token);
      return session ? { ok: true, idleExpiresAt: session.idleExpiresAt } : refused('Not authenticated.');
    },

    'auth:changePassword': async (payload, { token }) => {
      const session = authDb.requireSession(token);
      const password = readNewPassword(payload.newPassword);
      // The confirmation is optional: left out, it is not compared, but an empty one is and must
      // match. This comes before the password checks because it needs no lookup.
      if (payload.confirmPassword !== undefined && payload.confirmPassword !== password) {
        throw refusal('Passwords do not match.');
      }
      await checkCurrentPassword(session, payload.oldPassword);
      // Whoever set a temporary password would otherwise still know it.
      if (
        session.requirePasswordChange &&
        (await authDb.verifyPasswordOnlyForUser(session.userId, password))
      ) {
        throw refusal('Choose a password that differs from the current one.');
      }
      // Takes the token, not the user id, so the change is tied to the session that asked for it.
      // The fields used below come from the record read at the start.
      await authDb.changePassword(token, password);
      const { userId, username } = session;
      // Runs only after the change has succeeded, so a refused attempt leaves the user's pending
      // checks alone. Its result is passed on in the answer.
      const cancelled = await cancelPendingIntegrityChecks(pendingChecks, (registry) =>
        registry.cancelUser(userId),
      );
      authAudit.writeAuthSystemLog({
        level: 'Audit',
        actor: getActorLabel(session),
        message: 'User password changed',
        meta: { userId, username },
      });
      return { ok: true, ...cancelled };
    },

    'auth:generateRecoveryCodes': async (payload, { token }) => {
      await checkCurrentPassword(authDb.requireSession(token), payload.currentPassword);
      // The session is read again because verifying the password takes time, in which it may have
      // ended or changed. The credentialVersion handed on below therefore belongs to the state
      // after that check.
      const session = authDb.requireSession(token);
      const { userId, username, credentialVersion } = session;
      const made = await authDb.generateRecoveryCodesForUser(userId, credentialVersion);
      // The entry records how many codes were made, never the codes themselves; those go only into
      // the answer.
      authAudit.writeAuthSystemLog({
        level: 'Audit',
        actor: getActorLabel(session),
        message: 'Recovery codes regenerated',
        meta: { userId, username, codeCount: made.codes.length },
      });
      return { ok: true, ...made };
    },

    'auth:recoveryCodeCount': (_payload, { token }) => {
      // The requirement is reported, not enforced, so a user held for a renewal can still ask for
      // the count.
      const { userId, requireRecoveryRenewal } = authDb.requireSession(token);
      return {
        ok: true,
        count: authDb.getRecoveryCodeCount(userId),
        madeAt: authDb.getRecoveryCodesMadeAt(userId),
        required: requireRecoveryRenewal,
      };
    },

    'auth:acknowledgeRecovery': (payload, { token }) => {
      // The page names the generation of codes it means, and authDb decides whether that
      // acknowledgement counts; a refusal must be thrown, as its return value isn't looked at.
      authDb.acknowledgeRecoveryCodes(token, readText(payload.generation));
      return { ok: true };
    },
  });
}
