/*
 * Checks passwords at sign-in and replaces them on request, with bcrypt behind the injected
 * compare and hashPassword. Both flows await that slow work outside a database transaction, then
 * read the state again inside an immediate one, since it may have changed meanwhile. The account's
 * credential_version ties the steps together: a sign-in counts only for the version whose hash was
 * compared, and a password change hands the new version to the session that made it. Recent
 * changes are kept in memory for an hourly limit.
 */
import type { SignedIn } from '../../shared/channels/access.ts';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { isoNow } from '../../shared/values/time.ts';
import { normalizeUsername } from './account-fields.ts';
import type { AuthCryptoService } from './auth-crypto-service.ts';
import { refusal, refused } from './refusal.ts';
import type { Sessions } from './sessions.ts';
import { createTurns } from './turns.ts';
import { NOT_OPEN, type UserFile } from './user-file.ts';

const HOUR_MS = 60 * 60_000;
const MAX_CHANGES_PER_HOUR = 3;
/** Compared for unknown names, so that they take as long as a wrong password. */
const DUMMY_LOGIN_HASH = '$2b$12$LD6w5dId9dyidNQD9vb41O5wmqaDUfgjr/oMqtA0DKVOdEddFv.wq';

/** What a user does with their own password. */
export interface Passwords {
  /** Every failure gives the same sentence, so that it doesn't reveal which names exist. */
  verifyLogin(username: string, password: string): Promise<Outcome<SignedIn>>;
  /**
   * Resolves to false for a missing or inactive account, without comparing anything.
   */
  verifyPasswordOnlyForUser(userId: number, password: string): Promise<boolean>;
  /** The caller has already authenticated the user. */
  changePassword(token: string, newPassword: string): Promise<void>;
  forgetPasswordChanges(): void;
}

export function createPasswords(
  userFile: UserFile,
  sessions: Sessions,
  { compare }: Pick<AuthCryptoService, 'compare'>,
  hashPassword: (password: string) => Promise<string>,
): Passwords {
  const takeTurns = createTurns();
  /** Recent password changes by user, in epoch milliseconds. */
  const changes = new Map<number, readonly number[]>();

  async function signIn(username: string, password: string): Promise<Outcome<SignedIn>> {
    const users = userFile.current;
    if (!users) return refused(NOT_OPEN);
    const found = users.stmtFindActiveUser.get(normalizeUsername(username));
    // The comparison runs even when no account was found. A match with the dummy hash can't sign
    // anyone in, because the next step also needs the account.
    const isRight = await compare(password, found?.password_hash ?? DUMMY_LOGIN_HASH);
    const user =
      found && isRight
        ? users.runImmediateTransaction(() => {
            const user = users.stmtGetUser.get(found.id);
            // The account may have been closed or given a new password during the comparison.
            // Returning nothing leads to the same refusal as a wrong password.
            if (user?.is_active !== 1 || user.credential_version !== found.credential_version) return;
            const now = isoNow();
            users.stmtRecordSignIn.run({ id: user.id, last_login_at: now, updated_at: now });
            return user;
          })
        : undefined;
    if (!user) {
      users.logAuthEvent({ username, event: 'login_fail', context: 'credential_mismatch' });
      return refused('Invalid username or password.');
    }
    users.logAuthEvent({ username, event: 'login_success' });
    return { ok: true, ...sessions.openSession(user, 'password') };
  }

  function recentChanges(userId: number): readonly number[] {
    // With changes at 10:00, 10:20 and 10:50, a fourth at 10:55 is refused. At 11:00 the first is
    // exactly an hour old and no longer counts, so the change goes ahead.
    const recent = (changes.get(userId) ?? []).filter((time) => time > Date.now() - HOUR_MS);
    if (recent.length >= MAX_CHANGES_PER_HOUR) {
      throw refusal('Too many password changes. Please try again later.');
    }
    return recent;
  }

  return {
    verifyLogin: (username, password) =>
      takeTurns(normalizeUsername(username), () => signIn(username, password)),

    async verifyPasswordOnlyForUser(userId, password) {
      const user = userFile.requireUsers().stmtGetUser.get(userId);
      return user?.is_active === 1 && compare(password, user.password_hash);
    },

    async changePassword(token, newPassword) {
      const users = userFile.requireUsers();
      const { userId } = sessions.requireSession(token);
      // Called only for its refusal, to spare the hashing when the limit is already reached.
      recentChanges(userId);
      const password_hash = await hashPassword(newPassword);
      const { session, recent, version } = users.runImmediateTransaction(() => {
        // Session and limit are checked again, because hashing gave other requests time to end the
        // one or use up the other.
        const session = sessions.requireSession(token);
        const recent = recentChanges(userId);
        const change = { id: userId, password_hash, is_first_login: 0, updated_at: isoNow() };
        return { session, recent, version: users.stmtStorePassword.get(change) as number };
      });
      // Without the new version, the next getSession would end this session too as
      // 'password_changed'. Nothing is awaited since the transaction, so no other request of this
      // process runs in between.
      sessions.continueWithNewPassword(session, version);
      // Recorded only after the password is stored, so failed attempts don't use up the limit.
      changes.set(userId, [...recent, Date.now()]);
      users.logAuthEvent({ username: session.username, event: 'password_changed' });
    },

    forgetPasswordChanges: () => changes.clear(),
  };
}
