import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { createBridge } from './bridge.ts';
import { readQelMeta } from './qel-meta.ts';

interface Sent {
  readonly channel: string;
  readonly payload: unknown;
  /**
   * Rejects the pending request; await it before asserting, so that the bridge has already reacted
   * to the refusal.
   */
  refuse(message: string): Promise<void>;
}

function openBridge() {
  const sent: Sent[] = [];
  const listeners = new Map<string, Set<(data: unknown) => void>>();
  let forgotten = 0;
  const bridge = createBridge({
    meta: {},
    request: (channel, payload) =>
      new Promise((_, reject) => {
        const refuse = (message: string) => {
          reject(new Error(message));
          // An immediate runs after the pending promise callbacks, so the bridge's rejection
          // handlers have finished when this resolves.
          return turn();
        };
        sent.push({ channel, payload, refuse });
      }),
    subscribe(event, listener) {
      const members = listeners.get(event) ?? new Set();
      listeners.set(event, members.add(listener));
      return () => members.delete(listener);
    },
    offerFile() {},
    closeWindow() {},
    forgetAnswers() {
      forgotten += 1;
    },
    pathOfFile: () => Promise.reject(new Error('gone')),
  });
  let notices = 0;
  // Registered before the counting listener, so a notice is counted only if one listener's error
  // doesn't keep the next from being called.
  bridge.onAuthRequired(() => {
    throw new Error('a listener that fails');
  });
  bridge.onAuthRequired(() => notices++);

  /** Starts a request and returns it as the link got it. */
  function send(start: () => Promise<unknown>): Sent {
    // The empty catch keeps a later refusal from surfacing as an unhandled rejection. Taking the
    // last entry relies on the bridge calling `request` synchronously within `start`.
    start().catch(() => {});
    return sent.at(-1) as Sent;
  }
  const notify = (event: string, data: unknown) => {
    for (const listener of listeners.get(event) ?? []) listener(data);
  };
  return { bridge, send, notify, noticesSoFar: () => notices, forgottenSoFar: () => forgotten };
}

test('the token goes with every request but the open ones, and never over a token of the payload', () => {
  const { bridge, send, forgottenSoFar } = openBridge();
  assert.deepEqual(send(() => bridge.casesList()).payload, {}, 'signed out');

  bridge.authSetSessionToken(' abc ');
  const query = { includeArchived: true };
  assert.deepEqual(send(() => bridge.casesList(query)).payload, { includeArchived: true, token: 'abc' });
  assert.deepEqual(query, { includeArchived: true }, 'the page keeps its own record');
  assert.deepEqual(send(() => bridge.authTouch()).payload, { token: 'abc' });
  // An empty token given by the caller still counts as a token of the payload, so 'abc' doesn't
  // replace it.
  assert.deepEqual(send(() => bridge.authListUsers('')).payload, { token: '' });
  assert.deepEqual(send(() => bridge.authStatus()).payload, {});
  assert.deepEqual(send(() => bridge.getPaths()).payload, {});

  const before = forgottenSoFar();
  bridge.authClearSessionToken();
  assert.deepEqual(send(() => bridge.authTouch()).payload, {});
  assert.equal(forgottenSoFar(), before + 1, 'the link keeps no answer for the next user');
});

test('the page hears once per session that the host has forgotten it', async () => {
  const { bridge, send, noticesSoFar } = openBridge();
  const early = send(() => bridge.casesList());
  bridge.authSetSessionToken('first');
  await early.refuse('Not authenticated');
  assert.equal(noticesSoFar(), 0, 'a request from before the sign-in');

  // All three go out under 'first'. Two are refused during that session and give one notice
  // between them; the third is refused only after 'second' is set and must not end the new
  // session.
  const [one, two, late] = [1, 2, 3].map(() => send(() => bridge.casesList())) as [Sent, Sent, Sent];
  await send(() => bridge.casesList()).refuse('Unauthorized');
  await send(() => bridge.getPaths()).refuse('Not authenticated');
  assert.equal(noticesSoFar(), 0, 'another refusal, and an open channel');
  // The message matches despite its prefix and different capitals.
  await one.refuse('Error: not AUTHENTICATED');
  await two.refuse('Not authenticated');
  assert.equal(noticesSoFar(), 1);

  bridge.authSetSessionToken('second');
  await late.refuse('Not authenticated');
  assert.equal(noticesSoFar(), 1, 'a slow request of the session before');
  await send(() => bridge.casesList()).refuse('Not authenticated');
  assert.equal(noticesSoFar(), 2);
});

test('a refusal reaches the caller as it is', async () => {
  const refusal = new Error('Not authenticated');
  const bridge = createBridge({
    meta: {},
    request: () => Promise.reject(refusal),
    subscribe: () => () => {},
    offerFile() {},
    closeWindow() {},
    forgetAnswers() {},
    pathOfFile: () => Promise.resolve(''),
  });
  bridge.authSetSessionToken('abc');
  await assert.rejects(bridge.casesList(), (error) => error === refusal);
});

test('a file without a place on this computer has an empty path', async () => {
  assert.equal(await openBridge().bridge.getPathForDroppedFile({}), '');
});

test('listeners of playback and file jobs all go at once', () => {
  const { bridge, notify } = openBridge();
  const heard: string[] = [];
  bridge.onFileJobProgress(() => heard.push('one'));
  bridge.onFileJobProgress(() => heard.push('two'));
  bridge.onPreparePlaybackProgress(() => heard.push('playback'));
  notify('file-job:progress', {});
  bridge.offFileJobProgress();
  // Both file job listeners are gone by now, so this event adds nothing to `heard`.
  notify('file-job:progress', {});
  notify('recon:preparePlaybackProgress', {});
  assert.deepEqual(heard, ['one', 'two', 'playback']);
});

test('the page has its metadata whatever the host has answered', () => {
  assert.deepEqual(readQelMeta(undefined), {
    version: '',
    productName: 'Kestrune',
    shortName: 'Kestrune',
    buildLabel: '',
    offlineMaps: { enabled: false },
  });
  const offlineMaps = { enabled: true, digest: 'abc' };
  // The number becomes text and the missing short name falls back to the product name. In the
  // label, spaces and the slash are dropped before the cut: 2 dots and 160 letters remain, of
  // which 100 characters are kept, the dots and 49 times 'ab'.
  assert.deepEqual(
    readQelMeta({ version: 2, productName: 'Kite', buildLabel: ` ../${'a b'.repeat(80)}`, offlineMaps }),
    { version: '2', productName: 'Kite', shortName: 'Kite', buildLabel: `..${'ab'.repeat(49)}`, offlineMaps },
  );
});
