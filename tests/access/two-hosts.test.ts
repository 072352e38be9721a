/*
 * Opens the application twice on one workspace and shows that a change made through one host holds
 * for a request to the other. A single long test carries all state: an administrator's session on
 * each host, and one officer account whose sessions are opened mostly on the second. The order of
 * the steps matters, because each change on the first host decides which refusal the second must
 * give next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openApp } from '../open-app.ts';
import { ADMIN, askHost, askOne, setUp } from './ask-host.ts';

const BOB = { username: 'bob', displayName: 'Bob Ray', password: 'battery staple' };
const NEW_BOB = { ...BOB, password: 'paper clip' };

test('two users share a workspace, and what one host changes holds in the other at its next request', async (t) => {
  const here = await openApp(t);
  const there = await openApp(t, { workspace: here.workspace });
  const token = await setUp(here.page);
  const { userId } = await askOne(here.page, 'auth:createUser', { token, ...BOB, role: 'officer' });

  const signIn = async ({ page }: typeof here, bob = NEW_BOB) =>
    (await askOne(page, 'auth:login', bob)).token;
  // The new password is the same in both calls. The second call replaces it with itself, and that
  // still has to end the sessions opened elsewhere.
  const changePassword = async ({ page }: typeof here, bob: unknown, oldPassword = NEW_BOB.password) => {
    const change = { token: bob, oldPassword, newPassword: NEW_BOB.password };
    assert.deepEqual(await askOne(page, 'auth:changePassword', change), { ok: true });
  };
  /** Sends a request that needs an officer. Returns the refusal, if any. */
  const refusalFor = async (bob: unknown) => {
    // Only the first call gets through and creates B-1. The later ones are refused, so the
    // repeated case number never comes into play.
    const payload = { token: bob, caseNo: 'B-1', title: 'Stolen boat' };
    const [outcome] = await askHost(there.page, [{ channel: 'case:create', payload }]);
    return outcome?.refusal;
  };

  const first = await signIn(there, BOB);
  await changePassword(there, first, BOB.password);
  assert.equal(await refusalFor(first), undefined);
  const cases = (await askOne(here.page, 'cases:list', { token })) as unknown as { title: string }[];
  assert.deepEqual(
    cases.map(({ title }) => title),
    ['Stolen boat'],
  );

  // Who works at two computers finds at each the case that they have opened there.
  const { caseId } = await askOne(here.page, 'case:create', { token, caseNo: 'B-2', title: 'Lost boat' });
  const elsewhere = (await askOne(there.page, 'auth:login', ADMIN)).token;
  const openCases = async () => [
    (await askOne(here.page, 'qel:bootstrap', { token })).activeCaseId,
    (await askOne(there.page, 'qel:bootstrap', { token: elsewhere })).activeCaseId,
  ];
  assert.deepEqual(await openCases(), [caseId, caseId], 'at first the one that they have opened last');
  // Id 1 is B-1, which the first request for a refusal has created.
  await askOne(there.page, 'case:setActive', { token: elsewhere, caseId: 1 });
  assert.deepEqual(await openCases(), [caseId, 1]);
  await askOne(here.page, 'case:setActive', { token, caseId: null });
  assert.deepEqual(await openCases(), [null, 1]);

  await changePassword(here, await signIn(here));
  assert.equal(await refusalFor(first), 'Not authenticated');

  // A changed role leaves the session open: the request is unauthorized, yet the logout still
  // succeeds.
  const second = await signIn(there);
  await askOne(here.page, 'auth:updateUser', { token, userId, patch: { role: 'viewer' } });
  assert.equal(await refusalFor(second), 'Unauthorized');

  assert.deepEqual(await askOne(there.page, 'auth:logout', { token: second }), { ok: true });
  const third = await signIn(there);
  await askOne(here.page, 'auth:updateUser', { token, userId, patch: { isActive: false } });
  assert.equal(await refusalFor(third), 'Not authenticated');
  // The ended session still yields its reason here, which the plain refusal does not tell.
  const ended = await askOne(there.page, 'auth:getSession', { token: third });
  assert.deepEqual(ended, { ok: false, reason: 'account_closed' });
});
