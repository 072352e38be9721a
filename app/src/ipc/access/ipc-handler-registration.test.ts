/*
 * Runs requests through the real gate and registrar with a tiny shell around them, to check what a
 * handler receives and when a running request loses its right. The tests change the shared state
 * while a handler is at work, then ask the call again through assertCurrent or revalidate.
 * Assertions inside a handler count because their failure travels back through the awaited answer.
 */
import assert from 'node:assert/strict';
import { posix } from 'node:path';
import { describe, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { caseChannels } from '../../shared/channels/cases.ts';
import { QelError } from '../../shared/errors.ts';
import type { SessionRecord } from '../../shared/session.ts';
import type { Answerer, PageRequest, ShellWindow } from '../../shell/shell.ts';
import {
  assertFileJobAuthority,
  bindFileJobResource,
  getFileJobAuthority,
  isFileJobAuthorityRefusal,
} from '../../utils/files/file-job-authority.ts';
import type { Call } from './call.ts';
import { createIpcAuth } from './ipc-auth.ts';
import { createAuthenticatedIpcRegistrar } from './ipc-handler-registration.ts';

/** An application with one user, one window and one channel, whose handler is given. */
function openDoor(handler: (payload: object, call: Call) => unknown) {
  const answerers = new Map<string, Answerer>();
  const window = { isClosed: false };
  const workspace = { wrapper: {}, rawDb: {}, dataDir: '/data' };
  // The gate and the hold read these fields at each call, so a change made in the middle of a
  // request is met by the next check.
  const state = {
    window,
    workspace,
    session: { userId: 1, username: 'ann', displayName: '', role: 'admin' } as SessionRecord | null,
    hold: undefined as (() => void | Promise<void>) | undefined,
  };
  const { resolveAuthContext } = createIpcAuth({
    documentPath: '/app/index.html',
    pathRules: posix,
    getSession: () => state.session,
  });
  // Serves both the waiting and the synchronous check. It returns whatever the current hold
  // returns, which lets a test pass a promise where none is allowed.
  const hold = () => state.hold?.();
  const registrar = createAuthenticatedIpcRegistrar({
    channelHost: { handle: (channel, answer) => answerers.set(channel, answer) },
    resolveAuthContext,
    beforeInvoke: hold,
    assertBeforeInvoke: hold,
  });
  // Handed out as well, so that a test can try to attach the same channel twice.
  const attach = () => registrar.attach(caseChannels, { 'cases:list': handler as () => [] });
  attach();
  const request: PageRequest = {
    window: window as ShellWindow,
    frame: 'main',
    url: 'file:///app/index.html',
  };
  const ask = (sent: object = { token: 'token' }) => answerers.get('cases:list')?.(request, sent);
  return { state, ask, attach, registrar };
}

test('a handler gets the cleaned payload, and everything it starts finds its authority', async () => {
  const { ask, registrar } = openDoor(async (payload, call) => {
    // Waiting for a turn of the event loop shows that the authority follows the asynchronous work
    // and not just the handler's first synchronous part.
    await turn();
    const authority = getFileJobAuthority();
    return [payload === call.payload, payload, authority?.channel, assertFileJobAuthority()?.actor];
  });
  const answer = await ask({ token: 'token', archived: true });
  assert.deepEqual(answer, [true, { archived: true, actor: 'ann' }, 'cases:list', 'ann']);
  assert.deepEqual(registrar.getRegisteredChannels(), ['cases:list']);
});

test('a channel has one handler', () => {
  const { attach } = openDoor(() => null);
  assert.throws(attach, /Duplicate IPC handler registration: cases:list/);
});

test('a held channel never reaches its handler', async () => {
  const { state, ask } = openDoor(() => assert.fail('reached'));
  state.hold = () => {
    throw new QelError('HELD', 'Held.');
  };
  // The async wrapper gives assert.rejects a promise even though the type of ask allows undefined.
  await assert.rejects(async () => ask(), { code: 'HELD' });
});

describe('a running request loses its right when', () => {
  type State = ReturnType<typeof openDoor>['state'];
  // Each change leaves the rest of the state intact, so the code names the check that noticed it.
  // Signing in anew is a copy of the session with equal values: user 1 is still user 1, yet the
  // request is refused because the object is another one.
  const rows: [what: string, change: (state: State) => void, code: string][] = [
    ['its window closes', ({ window }) => Object.assign(window, { isClosed: true }), 'UNTRUSTED_SENDER'],
    ['the user signs out', (state) => Object.assign(state, { session: null }), 'UNAUTHENTICATED'],
    [
      'the same user signs in anew',
      (state) => Object.assign(state, { session: { ...state.session } }),
      'UNAUTHENTICATED',
    ],
    [
      'the channel is held',
      (state) => {
        state.hold = () => {
          throw new QelError('HELD', 'Held.');
        };
      },
      'HELD',
    ],
    [
      'the database is replaced',
      ({ workspace }) => Object.assign(workspace, { wrapper: {} }),
      'FILE_JOB_RESOURCE_CHANGED',
    ],
  ];
  for (const [what, change, code] of rows) {
    test(what, async () => {
      const { state, ask } = openDoor(async (_payload, call) => {
        // A copy is bound, since the state's own workspace object is altered later and would
        // otherwise be compared with itself.
        bindFileJobResource({ ...state.workspace }, () => state.workspace);
        // Both checks must pass before the change, which proves that the change causes the
        // refusals below.
        assert.equal(call.assertCurrent().actor, 'ann');
        assert.equal((await call.revalidate()).actor, 'ann');
        change(state);
        // The mark is tested together with the code, because file work tells a lost right from its
        // own failures by that mark.
        const isRefusal = (error: Error) =>
          isFileJobAuthorityRefusal(error) && (error as QelError).code === code;
        assert.throws(() => call.assertCurrent(), isRefusal);
        await assert.rejects(() => call.revalidate(), isRefusal);
      });
      await ask();
    });
  }

  test('it is lost while the asynchronous hold is being asked', async () => {
    const { state, ask } = openDoor(async (_payload, call) => {
      // The first lookup in revalidate still finds the session and the hold itself passes. Only
      // the second lookup, after the wait, can notice that the session has gone.
      state.hold = async () => {
        await turn();
        state.session = null;
      };
      await assert.rejects(() => call.revalidate(), { code: 'UNAUTHENTICATED' });
    });
    await ask();
  });
});

test('a hold that answers later never lets a final step pass', async () => {
  const { state, ask } = openDoor((_payload, call) => {
    // The hold is set inside the handler, so the request itself was admitted without one.
    // assertCurrent must throw at once instead of taking the promise for consent, and the late
    // rejection must not surface as an unhandled one.
    state.hold = () => Promise.reject(new Error('too late'));
    assert.throws(() => call.assertCurrent(), { code: 'FILE_JOB_AUTHORITY_REQUIRED' });
  });
  await ask();
});
