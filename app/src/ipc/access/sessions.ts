import { randomBytes } from 'node:crypto';
import type { UserRow } from '../../db/access/user-tables.ts';
import type { PublicSession, SessionEnd, SignedIn } from '../../shared/channels/access.ts';
import { readRole, type SessionRecord } from '../../shared/session.ts';
import { hasLeft, lastFileWorkOf, returnToSession } from '../../utils/files/index.ts';
import { refusal } from './refusal.ts';
import type { UserFile } from './user-file.ts';

const SESSION_IDLE_TIMEOUT_MS = 60 * 60_000;

/** A session with the state that only the sign-in channels need. */
export interface LiveSession extends SessionRecord {
  credentialVersion: number;
  /** Opened by a recovery code: the password must change, whatever the account says. */
  recoveryPasswordChangeRequired: boolean;
  /** In epoch milliseconds. */
  lastActivityAt: number;
  /** The number of running operations that suspend the idle timeout. */
  keptAwakeBy: number;
}

/** The signed-in users of this process. They live in memory alone, and only the page holds their tokens. */
export interface Sessions {
  /** Re-reads the account, so that a revocation in any process ends the session. */
  getSession(token: string): LiveSession | null;
  /** Why a session has ended without its user's doing. */
  getSessionEnd(token: string): SessionEnd | undefined;
  requireSession(token: string): LiveSession;
  requireAdmin(token: string): LiveSession;
  getSessionInfo(token: string): PublicSession | null;
  /** The only call that counts as activity, besides running file jobs. */
  touchSession(token: string): PublicSession | null;
  /** A user who has left a session whose work still runs returns to it. */
  openSession(user: UserRow, by: 'password' | 'recovery code'): SignedIn;
  destroySession(token: string): void;
  endSessionsOf(userId: number, reason: SessionEnd): void;
  /** Keeps this session valid after a password change, and ends the user's other sessions. */
  continueWithNewPassword(session: LiveSession, credentialVersion: number): void;
  /** Suspends the idle timeout during long work, such as a restore. */
  keepSessionAwake<Result>(session: SessionRecord, work: () => Promise<Result>): Promise<Result>;
  endAll(): void;
}

export function createSessions(userFile: UserFile): Sessions {
  const sessions = new Map<string, LiveSession>();
  const ends = new Map<string, SessionEnd>();

  function getSession(token: string): LiveSession | null {
    const session = sessions.get(token);
    if (!session) return null;
    const reason = refresh(session);
    if (!reason) return session;
    sessions.delete(token);
    ends.set(token, reason);
    return null;
  }

  /** Returns why the session has to end, or undefined if it may go on. */
  function refresh(session: LiveSession): SessionEnd | undefined {
    if (idleExpiresAt(session) <= Date.now()) return 'inactive';
    const users = userFile.current;
    if (!users) return undefined; // The user database is closed while this session's restore replaces it.
    const user = users.stmtGetUser.get(session.userId);
    if (user?.is_active !== 1 || !readRole(user.role)) return 'account_closed';
    if (user.credential_version !== session.credentialVersion) return 'password_changed';
    Object.assign(session, accountOf(user, session.recoveryPasswordChangeRequired));
    return undefined;
  }

  function requireSession(token: string): LiveSession {
    const session = getSession(token);
    if (!session) throw refusal('Not authenticated.');
    return session;
  }

  function findLeftSession(userId: number): LiveSession | undefined {
    return [...sessions.values()].find((one) => one.userId === userId && hasLeft(one) && !refresh(one));
  }

  function endSessionsOf(userId: number, reason: SessionEnd, except?: LiveSession): void {
    for (const [token, session] of sessions) {
      if (session.userId !== userId || session === except) continue;
      sessions.delete(token);
      ends.set(token, reason);
    }
  }

  return Object.freeze({
    getSession,
    getSessionEnd: (token) => ends.get(token),
    requireSession,
    requireAdmin(token) {
      const session = getSession(token);
      if (session?.role !== 'admin') throw refusal('Admin access required.');
      return session;
    },
    getSessionInfo(token) {
      const session = getSession(token);
      return session && toPublicSession(session);
    },
    touchSession(token) {
      const session = getSession(token);
      if (!session) return null;
      session.lastActivityAt = Date.now();
      return toPublicSession(session);
    },
    openSession(user, by) {
      const token = randomBytes(32).toString('hex');
      const isRecovery = by === 'recovery code';
      const left = isRecovery ? undefined : findLeftSession(user.id);
      if (left) {
        left.lastActivityAt = Date.now();
        returnToSession(left);
        sessions.set(token, left); // Its running requests go on under their earlier token.
        return { token, session: toPublicSession(left), hasReturned: true };
      }
      const session: LiveSession = {
        ...accountOf(user, isRecovery),
        userId: user.id,
        credentialVersion: user.credential_version,
        recoveryPasswordChangeRequired: isRecovery,
        lastActivityAt: Date.now(),
        keptAwakeBy: 0,
      };
      sessions.set(token, session);
      return { token, session: toPublicSession(session) };
    },
    destroySession(token) {
      const session = sessions.get(token);
      for (const [other, one] of sessions) if (one === session) sessions.delete(other);
    },
    endSessionsOf,
    continueWithNewPassword(session, credentialVersion) {
      session.credentialVersion = credentialVersion;
      session.recoveryPasswordChangeRequired = false;
      endSessionsOf(session.userId, 'password_changed', session);
    },
    async keepSessionAwake(record, work) {
      const session = [...sessions.values()].find((one) => one === record);
      if (!session) return work();
      session.keptAwakeBy++;
      try {
        return await work();
      } finally {
        session.keptAwakeBy--;
        session.lastActivityAt = Date.now();
      }
    },
    endAll: () => sessions.clear(),
  } satisfies Sessions);
}

function accountOf(user: UserRow, isRecovery: boolean): Omit<SessionRecord, 'userId'> {
  return {
    username: user.username,
    displayName: user.display_name,
    role: user.role,
    requirePasswordChange: user.is_first_login === 1 || isRecovery,
    requireRecoveryRenewal: user.recovery_renewal_required === 1,
  };
}

const idleExpiresAt = (session: LiveSession): number =>
  Math.max(session.keptAwakeBy ? Date.now() : session.lastActivityAt, lastFileWorkOf(session)) +
  SESSION_IDLE_TIMEOUT_MS;

const toPublicSession = (session: LiveSession): PublicSession => ({
  username: session.username,
  displayName: session.displayName,
  role: session.role,
  isFirstLogin: session.requirePasswordChange,
  requirePasswordChange: session.requirePasswordChange,
  requireRecoveryRenewal: session.requireRecoveryRenewal,
  idleExpiresAt: idleExpiresAt(session),
});
