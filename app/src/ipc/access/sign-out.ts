/*
 * Ends a session so that a database that won't close can still refuse the sign-out. For a live
 * session, file work and pending checks are ended first, then the audit rows and the ended work
 * are written while the database is open. Closing the database decides: if it throws, the answer
 * is a refusal and the session stays, otherwise the session is destroyed and the hooks run.
 */
import type { QelDb } from '../../db/qel-db.ts';
import type { accessChannels } from '../../shared/channels/access.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { EndedWork } from '../../shared/workstream/ended-work.ts';
import { stopFileWork } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { AuthAudit } from './auth-audit.ts';
import { getActorLabel } from './ipc-auth.ts';
import { cancelPendingIntegrityChecks } from './pending-checks.ts';
import type { AddedSessionHooks } from './session-hooks.ts';
import type { Sessions } from './sessions.ts';

const log = logFor('auth');

export interface SignOutNeeds extends AddedSessionHooks {
  readonly authDb: Pick<Sessions, 'getSession' | 'destroySession'>;
  readonly authAudit: Pick<AuthAudit, 'writeAuthSystemLog'>;
  readonly keepEndedWork: QelDb['keepEndedWork'];
  /** Closes the case database and forgets its passphrase, or throws. */
  readonly lockCaseDatabaseForLogout: () => void;
}

type SignOutAnswer = (typeof accessChannels.authLogout)['answer'];

const SAFE_LOGOUT_ERROR =
  'QEL could not safely sign out because the case database did not close. Restart QEL and try again.';

/**
 * Stops the session's file work, closes the workspace, then ends the session. If the database can't be closed, the user
 * stays signed in. `endedWork` waits for the user's next sign-in.
 */
export async function performAuthenticatedLogout(
  needs: SignOutNeeds,
  token: string,
  endedWork: readonly EndedWork[] = [],
): Promise<SignOutAnswer> {
  const { authDb, authAudit, pendingChecks } = needs;
  const session = authDb.getSession(token);
  if (session) {
    const stopped = await stopFileWork(session);
    const { cleanupIncomplete } = await cancelPendingIntegrityChecks(pendingChecks, (registry) =>
      registry.cancelSession(session),
    );
    // An unfinished clean-up is only logged; it doesn't keep the user signed in.
    if (cleanupIncomplete) {
      log.warn('Sign-out continued after a pending file check could not finish cleanup.');
    }
    const { username, displayName, role } = session;
    const meta = { username, displayName, role };
    const actor = getActorLabel(session);
    // Written before the database closes; afterwards the rows would reopen it.
    if (stopped.length) {
      const message = `File work ended by a sign-out: ${stopped.join(', ')}`;
      authAudit.writeAuthSystemLog({ level: 'Warning', actor, message, meta });
    }
    authAudit.writeAuthSystemLog({ actor, message: 'User sign-out requested', meta });
    // A failure here costs the user a notice at the next sign-in, not the sign-out.
    try {
      if (endedWork.length) needs.keepEndedWork(actor, endedWork);
    } catch (error) {
      log.warn('A user will not be told how their work has ended.', error);
    }
  }
  try {
    // Runs without a session, too, so that a token that has already ended still leaves the
    // workspace closed.
    needs.lockCaseDatabaseForLogout();
  } catch (error) {
    const code = codeOf(error);
    const actor = session ? getActorLabel(session) : 'User';
    const detail = { actor, code, error: messageOf(error) };
    log.error('Logout was blocked because the workspace could not close safely.', detail);
    // Returns before `destroySession`, so the token stays valid and the user can try again. An
    // error without a code is answered with `QEL_LOGOUT_FAILED`.
    return { ok: false, code: code || 'QEL_LOGOUT_FAILED', error: SAFE_LOGOUT_ERROR };
  }
  authDb.destroySession(token);
  // The session is gone by now, so a hook can't refuse any more. Each has its own `try`, so one
  // that throws doesn't keep the next from running.
  for (const forget of needs.signedOutHooks) {
    try {
      forget();
    } catch (error) {
      log.warn('The state of a signed-out user could not be reset.', error);
    }
  }
  return session ? { ok: true } : { ok: true, alreadySignedOut: true };
}
