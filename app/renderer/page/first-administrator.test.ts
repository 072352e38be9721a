/*
 * Checks, with a map in place of `localStorage`, that the remembered administrator is linked only
 * at their own sign-in and that the marker then goes. The four sign-ins share the map and `links`,
 * so their order matters: each starts from what the one before has left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FirstSignIn, PublicSession } from '../../src/shared/channels/access.ts';
import { associateInitialSetupInvestigator, rememberFirstAdministrator } from './first-administrator.ts';
import { provide } from './operations.ts';
import { holdSession, publishSession } from './session.ts';

const ADA = { userId: 1, username: 'Ada', displayName: 'Ada Lovelace' };

test('the first administrator becomes assignable once, at their own sign-in', async () => {
  const stored = new Map<string, string>();
  Object.defineProperty(globalThis, 'localStorage', {
    value: {
      setItem: (key: string, text: string) => stored.set(key, text),
      getItem: (key: string) => stored.get(key) ?? null,
      removeItem: (key: string) => stored.delete(key),
    },
  });
  rememberFirstAdministrator({ username: 'Ada', initialSetup: ADA } as FirstSignIn['session']);
  const links: number[] = [];
  const signIn = async (username: string, linked: object = {}, isCurrent = true) => {
    holdSession({ token: 'token', session: { username } as PublicSession });
    publishSession();
    await associateInitialSetupInvestigator({ user_investigator_links: linked }, () => isCurrent);
    return { links: links.length, waits: stored.size === 1 };
  };

  provide({ setUserInvestigatorAssociation: async ({ userId }) => links.push(userId) });
  assert.deepEqual(await signIn('grace'), { links: 0, waits: true }, 'somebody else');
  // The link is requested although the sign-in is no longer current, but the marker stays for the
  // next one. `ada` matches the stored `Ada` because both are lowercased.
  assert.deepEqual(await signIn('ada', {}, false), { links: 1, waits: true }, 'overtaken');
  // The settings already name user 1, so only the marker is removed.
  assert.deepEqual(await signIn('ada', { 1: {} }), { links: 1, waits: false }, 'linked meanwhile');
  assert.deepEqual(await signIn('ada'), { links: 1, waits: false });
});
