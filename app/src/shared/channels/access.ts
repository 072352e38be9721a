import type { CaseDbEncryptionStatus } from '../backup/encryption.ts';
import type { EndedWork } from '../workstream/ended-work.ts';
import { answers, asGiven, channel, nothing } from './define.ts';
import type { Outcome, Refusal } from './outcome.ts';

/** Why the host has ended a session. A closed account was deactivated or deleted. */
export type SessionEnd = 'inactive' | 'role_changed' | 'password_changed' | 'account_closed';

/** The signed-in user as the page sees them. */
export interface PublicSession {
  readonly username: string;
  readonly displayName: string;
  readonly role: string;
  readonly isFirstLogin: boolean;
  readonly requirePasswordChange: boolean;
  readonly requireRecoveryRenewal: boolean;
  /** In epoch milliseconds. */
  readonly idleExpiresAt: number;
}

/** An account as administrators see it. */
export interface UserSummary {
  readonly id: number;
  readonly username: string;
  readonly displayName: string;
  readonly role: string;
  readonly isActive: boolean;
  readonly isFirstLogin: boolean;
  readonly createdAt: string;
  readonly lastLoginAt: string | null;
}

/** The outcome of unlocking the case database with its remembered passphrase at sign-in. */
export interface DbAutoUnlockResult {
  readonly attempted: boolean;
  /** The case database can be used without asking for the passphrase. */
  readonly ok: boolean;
  readonly skipped?: boolean;
  readonly autoUnlocked?: boolean;
  readonly reason?:
    | 'not_enabled'
    | 'already_unlocked'
    | 'not_configured'
    | 'saved_unlock_unavailable'
    | 'saved_unlock_invalid'
    | 'saved_unlock_error'
    | 'corrupt_database_recovery_pending';
  /** A whole sentence for the user. */
  readonly error?: string;
  /** Absent while a recovery is pending. */
  readonly status?: CaseDbEncryptionStatus;
}

export interface SignedIn {
  readonly token: string;
  /** The user has returned to the session that they had left when the workstation locked. */
  readonly hasReturned?: true;
  readonly session: PublicSession;
}

export interface FirstSignIn extends SignedIn {
  readonly recoveryCodes: readonly string[];
  readonly session: PublicSession & {
    readonly initialSetup: {
      readonly userId: number;
      readonly username: string;
      readonly displayName: string;
    };
  };
}

export interface RecoveryCodes {
  readonly codes: readonly string[];
  /** Sent back to confirm that the codes were saved; present only while a renewal is required. */
  readonly generation?: string;
}

/** Some of the user's pending file checks couldn't clean up after themselves. */
interface AfterCancelledChecks {
  readonly cleanupIncomplete?: boolean;
}

/** The bridge adds the token of the current session to a payload that has none. */
interface WithToken {
  readonly token?: string;
}

interface Credentials {
  readonly username: string;
  readonly password: string;
}

interface SetupRequest extends Credentials {
  readonly displayName: string;
}

interface NewUser extends WithToken, SetupRequest {
  readonly role: string;
}

interface PasswordChange extends WithToken {
  readonly oldPassword?: string;
  readonly newPassword: string;
  readonly confirmPassword?: string;
}

interface UserDetails {
  readonly displayName?: string;
  readonly role?: string;
  readonly isActive?: boolean;
}

interface UserPatch extends UserDetails {
  /** What the page showed of the members that it changes. */
  readonly expected?: UserDetails;
}

const ofToken = (token: string) => ({ token });
const ofCurrentSession = (): WithToken => ({});

export const accessChannels = {
  authStatus: channel(
    'auth:status',
    'before sign-in',
    nothing,
    answers<
      { readonly state: 'first_run' | 'needs_login' } | { readonly state: 'error'; readonly error: string }
    >(),
  ),
  authSetup: channel('auth:setup', 'before sign-in', asGiven<SetupRequest>, answers<Outcome<FirstSignIn>>()),
  authLogin: channel(
    'auth:login',
    'before sign-in',
    asGiven<Credentials>,
    answers<Outcome<SignedIn & { readonly dbAutoUnlock: DbAutoUnlockResult }>>(),
  ),
  authLogout: channel(
    'auth:logout',
    'sign-in',
    /** The host keeps how the user's work has ended until they return. */
    (token: string, endedWork: readonly EndedWork[] = []) => ({ token, endedWork }),
    answers<
      { readonly ok: true; readonly alreadySignedOut?: true } | (Refusal & { readonly code: string })
    >(),
  ),
  /**
   * The user leaves the session, which then takes no further request. Answers when the requests under way have ended,
   * or when the same user has signed in again.
   */
  authLeave: channel('auth:leave', 'sign-in', ofToken, answers<Outcome>()),
  authGetSession: channel(
    'auth:getSession',
    'sign-in',
    ofCurrentSession,
    answers<
      | { readonly ok: true; readonly session: PublicSession }
      | { readonly ok: false; readonly reason?: SessionEnd }
    >(),
  ),
  authTouch: channel(
    'auth:touch',
    'sign-in',
    ofCurrentSession,
    answers<Outcome<{ readonly idleExpiresAt: number }>>(),
  ),
  authVerifyRecovery: channel(
    'auth:verifyRecovery',
    'before sign-in',
    asGiven<{ readonly username: string; readonly code: string }>,
    answers<Outcome<SignedIn>>(),
  ),
  authChangePassword: channel(
    'auth:changePassword',
    'sign-in',
    asGiven<PasswordChange>,
    answers<Outcome<AfterCancelledChecks>>(),
  ),
  authGenerateRecovery: channel(
    'auth:generateRecoveryCodes',
    'sign-in',
    (token: string, currentPassword: string) => ({ token, currentPassword }),
    answers<Outcome<RecoveryCodes>>(),
  ),
  authAcknowledgeRecovery: channel(
    'auth:acknowledgeRecovery',
    'sign-in',
    (token: string, generation: string) => ({ token, generation }),
    answers<Outcome>(),
  ),
  authRecoveryCount: channel(
    'auth:recoveryCodeCount',
    'sign-in',
    ofToken,
    answers<Outcome<{ readonly count: number; readonly madeAt: string; readonly required: boolean }>>(),
  ),
  authListUsers: channel(
    'auth:listUsers',
    'sign-in',
    ofToken,
    answers<Outcome<{ readonly users: readonly UserSummary[] }>>(),
  ),
  authCreateUser: channel(
    'auth:createUser',
    'sign-in',
    asGiven<NewUser>,
    answers<Outcome<{ readonly userId: number }>>(),
  ),
  authUpdateUser: channel(
    'auth:updateUser',
    'sign-in',
    (token: string, userId: number, patch: UserPatch) => ({ token, userId, patch }),
    answers<Outcome<AfterCancelledChecks>>(),
  ),
  authAdminResetPassword: channel(
    'auth:adminResetPassword',
    'sign-in',
    (token: string, userId: number, newPassword: string) => ({ token, userId, newPassword }),
    answers<Outcome<AfterCancelledChecks>>(),
  ),
  authDeleteUser: channel(
    'auth:deleteUser',
    'sign-in',
    (token: string, userId: number) => ({ token, userId }),
    answers<Outcome<AfterCancelledChecks & { readonly displayName: string }>>(),
  ),
  authGetDbPath: channel(
    'auth:getDbPath',
    'sign-in',
    ofToken,
    answers<Outcome<{ readonly path: string | null }>>(),
  ),
} as const;
