import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { openTestDatabase } from '../../db/test-database.ts';
import type { Answerer, PageRequest } from '../../shell/shell.ts';
import { createAuthAudit } from './auth-audit.ts';
import { createAuthDb } from './auth-db.ts';
import { type AuthHandlerNeeds, registerAuthHandlers } from './auth-handlers.ts';
import { createIpcAuth } from './ipc-auth.ts';

export const PASSWORD = 'an old secret';

/** For tests: the sign-in channels of one host, with real databases and cheap hashes. */
export function openHost(given: Partial<AuthHandlerNeeds> = {}) {
  const answerers = new Map<string, Answerer>();
  const { db: caseDb, unit } = openTestDatabase();
  const authDb = createAuthDb({ password: 4, recoveryCode: 4 });
  const { requireTrustedSender } = createIpcAuth({
    documentPath: '/app/index.html',
    pathRules: posix,
    getSession: authDb.getSession,
  });
  const isCorruptDbRecoveryPending = given.isCorruptDbRecoveryPending ?? (() => false);
  const needs: AuthHandlerNeeds = {
    channelHost: { handle: (channel, answer) => answerers.set(channel, answer) },
    requireTrustedSender,
    assertCorruptDbRecoveryIpcAccess: () => {},
    isCorruptDbRecoveryPending,
    dataDir: mkdtempSync(join(tmpdir(), 'users-')),
    authDb,
    authAudit: createAuthAudit({
      openSystemLogDb: () => ({ db: caseDb, addLog: unit.addLog }),
      isCorruptDbRecoveryPending,
    }),
    pendingChecks: [],
    keepEndedWork: () => {},
    lockCaseDatabaseForLogout: () => {},
    signedOutHooks: [],
    ...given,
  };
  registerAuthHandlers(needs);

  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers as a whole
  async function ask(channel: string, payload?: unknown, url = 'file:///app/index.html'): Promise<any> {
    return answerers.get(channel)?.({ url } as PageRequest, payload);
  }

  return {
    ask,
    authDb,
    dataDir: needs.dataDir,
    /** Signs a user in and returns the token. */
    signIn: async (username: string, password = PASSWORD): Promise<string> =>
      (await ask('auth:login', { username, password })).token,
    /** The messages of the audit log with their levels and actors, oldest first. */
    audit: () =>
      caseDb.prepare("SELECT level || ' ' || actor || ': ' || message FROM logs ORDER BY id").pluck().all(),
    auditText: () => JSON.stringify(caseDb.prepare('SELECT * FROM logs').all()),
  };
}

/** The same with an administrator `ada`, who is signed in, and an officer `olaf`, who isn't. */
export async function openStaffedHost(given: Partial<AuthHandlerNeeds> = {}) {
  const host = openHost(given);
  const { ask } = host;
  const setup = await ask('auth:setup', { username: 'Ada', displayName: 'Ada L', password: PASSWORD });
  const ada: string = setup.token;
  const olaf = { username: 'olaf', displayName: 'Olaf', role: 'officer', password: 'a given secret' };
  const { userId: olafId } = await ask('auth:createUser', { token: ada, ...olaf });
  const first = await host.signIn('olaf', olaf.password);
  await ask('auth:changePassword', { token: first, newPassword: PASSWORD });
  await ask('auth:logout', { token: first });
  return { ...host, ada, olafId: olafId as number, recoveryCodes: setup.recoveryCodes as string[] };
}
