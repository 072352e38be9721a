/*
 * Answers the page's requests for the set-up state, the first account, sign-in by password or
 * recovery code, leaving and signing out. Each handler reads its fields from the unverified
 * payload, lets authDb decide, and writes the outcome of set-up and sign-in attempts to the audit
 * log. An expected failure comes back as a result with ok false, or is thrown as a refusal. The
 * door that attaches the handlers turns thrown errors into such results too, except on the
 * channels that it lets fail, of which sign-out is one.
 */
import { accessChannels, type FirstSignIn } from '../../shared/channels/access.ts';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { messageOf } from '../../shared/errors.ts';
import { readText } from '../../shared/values/read.ts';
import { readEndedWork } from '../../shared/workstream/ended-work.ts';
import { leaveSession } from '../../utils/files/index.ts';
import {
  readDisplayName,
  readNewPassword,
  readPassword,
  readTypedName,
  readUsername,
} from './account-fields.ts';
import type { AuthHandlerNeeds } from './auth-handlers.ts';
import { tryAutoUnlockCaseDbAfterAuth } from './case-db-auto-unlock.ts';
import { refusal, refused } from './refusal.ts';
import type { AttachSignInHandlers } from './sign-in-door.ts';
import { performAuthenticatedLogout } from './sign-out.ts';

/** Set-up, sign-in, recovery and sign-out. */
export function attachSignInHandlers(attach: AttachSignInHandlers, needs: AuthHandlerNeeds): void {
  const { authDb, authAudit } = needs;

  attach(accessChannels, {
    'auth:status': () => {
      // A failure to read the users becomes a state of its own, so the page can tell it from a
      // first run.
      try {
        return { state: authDb.hasAnyUsers() ? 'needs_login' : 'first_run' };
      } catch (error) {
        return { state: 'error', error: messageOf(error) };
      }
    },

    'auth:setup': async (payload): Promise<Outcome<FirstSignIn>> => {
      // Set-up needs no session, so this check is what keeps it from adding an administrator once
      // there are users.
      if (authDb.hasAnyUsers()) throw refusal('Setup already completed.');
      if (!payload.username || !payload.displayName || !payload.password) {
        throw refusal('All fields are required.');
      }
      const password = readNewPassword(payload.password);
      const username = readUsername(payload.username);
      const displayName = readDisplayName(payload.displayName);
      const userId = await authDb.createInitialAdmin({ username, displayName, password });
      // The account was made a moment ago, so no credential version is passed to compare. Only the
      // codes are taken from the result.
      const { codes } = await authDb.generateRecoveryCodesForUser(userId);
      // Signs in by the ordinary path, which checks the stored hash and opens the session. If that
      // fails, the account exists already, so the user is sent to the sign-in form instead of
      // repeating set-up.
      const signedIn = await authDb.verifyLogin(username, password);
      if (!signedIn.ok) return refused('Setup succeeded but auto-login failed. Please log in manually.');
      authAudit.writeAuthSystemLog({
        level: 'Audit',
        actor: readText(payload.username),
        message: 'Initial administrator account created',
        meta: { userId, username, role: 'admin' },
      });
      // Adds the new account's details to this reply only; the session kept in memory doesn't get
      // them.
      const session = { ...signedIn.session, initialSetup: { userId, username, displayName } };
      return { ...signedIn, recoveryCodes: codes, session };
    },

    'auth:login': async (payload) => {
      const username = readTypedName(payload.username);
      const password = readPassword(payload.password);
      // Thrown before the try block, so an incomplete form is not logged as an unexpected failure.
      if (!username || !password) throw refusal('Username and password are required.');
      try {
        const result = await authDb.verifyLogin(username, password);
        // Wrong credentials arrive as a result and not as an exception. They are logged here and
        // returned unchanged, and the case database is left alone.
        if (!result.ok) {
          const meta = { username, error: result.error };
          authAudit.writeAuthSystemLog({ actor: username, message: 'Invalid username or password', meta });
          return result;
        }
        // Runs only once the password has proved right. Its result goes into both the log entry
        // and the reply.
        const dbAutoUnlock = await tryAutoUnlockCaseDbAfterAuth(needs);
        const { session } = result;
        // After the unlock, because a locked database takes no rows.
        authAudit.writeAuthSystemLog({
          actor: session.username,
          message: 'User logged in',
          meta: {
            username: session.username,
            displayName: session.displayName,
            role: session.role,
            firstLogin: session.isFirstLogin,
            passwordChangeRequired: session.requirePasswordChange,
            caseDbAutoUnlocked: dbAutoUnlock.autoUnlocked === true,
          },
        });
        return { ...result, dbAutoUnlock };
      } catch (error) {
        // Covers errors from the check, the unlock or the logging above. The error is logged with
        // the name that was typed, then rethrown so that the door can answer the page.
        authAudit.writeAuthSystemLog({
          level: 'Error',
          actor: username,
          message: 'Login failed unexpectedly',
          meta: { username, error: messageOf(error) },
        });
        throw error;
      }
    },

    'auth:verifyRecovery': async (payload) => {
      const username = readTypedName(payload.username);
      const code = readText(payload.code);
      if (!username || !code) throw refusal('Username and recovery code are required.');
      const result = await authDb.verifyRecoveryCode(username, code);
      // Accepted and rejected codes are both logged, at different levels. The code itself stays
      // out of the entry.
      authAudit.writeAuthSystemLog({
        level: result.ok ? 'Audit' : 'Warning',
        actor: username,
        message: `Account recovery code ${result.ok ? 'accepted' : 'rejected'}`,
        meta: { username, ok: result.ok },
      });
      return result;
    },

    'auth:leave': async (_payload, { token }) => {
      // An unknown or ended token is refused first. Leaving doesn't remove the session, so a later
      // sign-in by password can return the user to it, whereas one by recovery code opens a new
      // session.
      await leaveSession(authDb.requireSession(token));
      return { ok: true };
    },

    'auth:logout': ({ endedWork }, { token }) =>
      performAuthenticatedLogout(needs, token, readEndedWork(endedWork)),
  });
}
