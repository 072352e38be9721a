import { ADMIN as USER } from '../signed-in.ts';
import type { FakeAnswers } from './fake-host.ts';

export const UNENCRYPTED = {
  enabled: false,
  isDatabaseMissing: false,
  unlocked: true,
  deviceRemember: { available: false, configured: false },
};

export const signedIn = (more: object = {}) => ({
  ok: true,
  token: 'a token',
  session: {
    username: USER.username,
    displayName: USER.displayName,
    role: USER.role,
    isFirstLogin: false,
    requirePasswordChange: false,
    requireRecoveryRenewal: false,
    idleExpiresAt: Date.now() + 3_600_000,
    ...more,
  },
  dbAutoUnlock: { ok: true },
});

/** What the host answers while a case is opened, besides the case. The page reads it anew each time. */
export const CASE_OPENING: FakeAnswers = {
  'case:setActive': () => ({ ok: true, changeStamps: ['', ''] }),
  'case:getChangeStamp': () => String(Math.random()),
};

/** The answers of a host with an open, empty workspace. */
export const openWorkspace = (more: FakeAnswers = {}): FakeAnswers => ({
  'auth:status': () => ({ state: 'needs_login' }),
  'auth:login': () => signedIn(),
  'auth:getSession': () => signedIn(),
  'auth:logout': () => ({ ok: true }),
  'db:getEncryptionStatus': () => UNENCRYPTED,
  'qel:paths': () => ({}),
  'qel:bootstrap': () => ({
    settings: {},
    cases: [],
    activeCaseId: null,
    overdue: [],
    overdueCount: 0,
    dbEncryption: UNENCRYPTED,
    recovery: null,
  }),
  ...CASE_OPENING,
  ...more,
});
