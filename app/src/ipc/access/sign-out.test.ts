/*
 * Signs users out and changes accounts through the channels of a test host, with stubs that push
 * what they are asked to do into one shared array, so the assertions check order as well as
 * effect. The stubs for pending checks always reject, which shows that a failed clean-up holds
 * nothing up. The last group lets one stage of closing the database fail at a time and compares
 * the answer, the passphrase and the session.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import {
  getRuntimeCaseDbPassphrase,
  setRuntimeCaseDbPassphrase,
} from '../workspace/encryption/case-db-security.ts';
import { type CloseStage, closeAndLockCaseDb } from '../workspace/live-case-db.ts';
import type { PendingChecks } from './pending-checks.ts';
import { openStaffedHost, PASSWORD } from './test-host.ts';

/** File checks that can't clean up, and the order of what happens to them. */
function hangingChecks() {
  const steps: unknown[] = [];
  const cancel = (what: unknown) => {
    steps.push(what);
    return Promise.reject(new Error('a check that hangs'));
  };
  // A sign-out leaves a user name in `steps`, a changed account its numeric id, so the two kinds
  // of cancelling can be told apart.
  const registry: PendingChecks = { cancelSession: ({ username }) => cancel(username), cancelUser: cancel };
  return { steps, pendingChecks: [registry] };
}

test('a sign-out ends the pending checks, closes the workspace and then the session', async () => {
  const { steps, pendingChecks } = hangingChecks();
  const {
    ask,
    ada: token,
    audit,
  } = await openStaffedHost({
    pendingChecks,
    keepEndedWork: (actor, [work]) => work && steps.push(`${actor}: ${work.title}`),
    lockCaseDatabaseForLogout: () => steps.push('closed'),
    signedOutHooks: [() => assert.fail('a broken hook'), () => steps.push('forgotten')],
  });
  // Setting up the host has already signed `olaf` out through these same stubs. The array is
  // emptied in place because the stubs hold on to it.
  steps.length = 0;
  assert.deepEqual(await ask('auth:logout', { token, endedWork: [{ title: 'Import' }] }), { ok: true });
  // The kept work stands at index 1, after the cancelled checks and before the close. `splice`
  // takes it out, so the next line compares the other three steps.
  assert.deepEqual(steps.splice(1, 1), ['ada: Import']);
  assert.deepEqual(steps, ['ada', 'closed', 'forgotten']);
  assert.equal(audit().at(-1), 'Info ada: User sign-out requested');
  assert.deepEqual(await ask('auth:getSession', { token }), { ok: false });
  // Without a session there are no checks to cancel and no work to keep, but the close and the
  // hooks run again and add two steps.
  assert.deepEqual(await ask('auth:logout', { token }), { ok: true, alreadySignedOut: true });
  assert.deepEqual(steps, ['ada', 'closed', 'forgotten', 'closed', 'forgotten']);
});

test('an account that changes loses its pending checks, one that stays as it is keeps them', async () => {
  const { steps, pendingChecks } = hangingChecks();
  const { ask, ada: token, olafId: userId } = await openStaffedHost({ pendingChecks });
  steps.length = 0;
  const nothing = await ask('auth:updateUser', { token, userId, patch: { email: 'olaf@example.org' } });
  assert.deepEqual([nothing.ok, steps], [false, []]);
  // The deletion comes last, since the other rows need the account.
  const rows: [channel: string, payload: object][] = [
    ['auth:updateUser', { patch: { displayName: 'Olaf' } }],
    ['auth:adminResetPassword', { newPassword: PASSWORD }],
    ['auth:deleteUser', {}],
  ];
  for (const [channel, payload] of rows) {
    const answer = await ask(channel, { token, userId, ...payload });
    assert.deepEqual([answer.ok, answer.cleanupIncomplete], [true, true], channel);
  }
  assert.deepEqual(steps, [userId, userId, userId]);
});

describe('a case database', () => {
  const rows: [what: string, stage: CloseStage, isSignedOut: boolean][] = [
    ['that stays open keeps its user and its passphrase', 'case_db_close', false],
    ['that the audit log keeps open does the same', 'auth_audit_close', false],
    ['that closes lets its user go, though its journal stays', 'journal_mode_delete', true],
  ];
  for (const [what, stage, isSignedOut] of rows) {
    test(what, async () => {
      // The passphrase is shared by the whole process and the last case clears it, so each case
      // sets its own.
      setRuntimeCaseDbPassphrase('correct horse');
      const { ask, ada: token } = await openStaffedHost({
        lockCaseDatabaseForLogout: () =>
          closeAndLockCaseDb(
            () => ({ failures: [{ stage, error: new Error('database is locked') }] }),
            'sign-out',
          ),
      });
      const { ok, code } = await ask('auth:logout', { token });
      assert.deepEqual([ok, code], isSignedOut ? [true, undefined] : [false, 'QEL_DB_CLOSE_FAILED']);
      assert.equal(getRuntimeCaseDbPassphrase() === null, isSignedOut);
      assert.equal((await ask('auth:getSession', { token })).ok, !isSignedOut);
    });
  }
});
