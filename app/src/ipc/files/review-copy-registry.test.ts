/*
 * Drives the registry of waiting review copies through its whole life: issue, commit, cancel,
 * expiry and shutdown. `issued` gives each test a fresh registry with one copy already waiting and
 * a counter of its disposals, and `newOwner` fakes the window whose notices can end that wait. The
 * last test goes one layer down, to the pending tokens on which the registry is built.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { SessionRecord } from '../../shared/session.ts';
import { createPendingTokens, type PendingTokenLimits, type TokenOwner } from './pending-tokens.ts';
import { createReviewCopyRegistry } from './review-copy-registry.ts';

const EXPIRED = { code: 'QEL_REVIEW_COPY_EXPIRED' };
const SAVED = { ok: true, artifactCreated: true };
const save = async () => SAVED;

/**
 * Each call gives a different window object, while frame and user stay the same. The emitter is
 * handed out too, so that a test can send window notices itself.
 */
function newOwner() {
  const notices = new EventEmitter();
  // It returns the function that unsubscribes, as the tokens expect; the check for leftover
  // listeners after a commit depends on it.
  const on: TokenOwner['window']['on'] = (notice, listener) => {
    notices.on(notice, listener);
    return () => notices.off(notice, listener);
  };
  return { window: { isClosed: false, on }, frame: '1', session: { userId: 7 } as SessionRecord, notices };
}

async function issued(limits: PendingTokenLimits = {}, dispose: () => unknown = () => {}) {
  const registry = createReviewCopyRegistry(limits);
  const owner = newOwner();
  const copy = { dispose: test.mock.fn(dispose) };
  const token = await registry.issue(owner, copy);
  return { registry, owner, token, disposals: () => copy.dispose.mock.callCount() };
}

test('only its owner can publish a copy, and only once', async () => {
  const { registry, owner, token, disposals } = await issued();
  // Each variant differs from the owner in one part only. The session is an equal copy, so this
  // also shows that sessions are compared by identity, not by content. A foreign cancel is
  // answered as if there were nothing to cancel, and the token stays usable.
  for (const other of [{ window: newOwner().window }, { frame: '2' }, { session: { ...owner.session } }]) {
    await assert.rejects(registry.commit({ ...owner, ...other }, token, save), EXPIRED);
    assert.deepEqual(await registry.cancel({ ...owner, ...other }, token), { ok: true, canceled: false });
  }
  await assert.rejects(registry.commit(owner, 'guessed', save), EXPIRED);
  // The waiting copy belongs to user 7, so ending user 8 must leave it alone for the commit that
  // follows.
  assert.deepEqual(await registry.cancelUser(8), { cleanupIncomplete: false });
  // Not awaited yet: the second commit has to fail while the first is still running, so the token
  // must be taken before publishing ends.
  const first = registry.commit(owner, token, save);
  await assert.rejects(registry.commit(owner, token, save), EXPIRED);
  // This is the same object, not a copy, because a result is rewritten only when cleanup was
  // incomplete.
  assert.equal(await first, SAVED);
  assert.equal(disposals(), 1);
  assert.deepEqual(owner.notices.eventNames(), []);
});

test('every end of a waiting copy disposes of it once and voids its token', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // The registry reads this clock through `now`, apart from the mocked `setTimeout`, so either can
  // move without the other.
  let time = 0;
  const ends: Record<string, (pending: Awaited<ReturnType<typeof issued>>) => unknown> = {
    cancel: ({ registry, owner, token }) => registry.cancel(owner, token),
    'next copy': ({ registry, owner }) => registry.issue(owner, { dispose() {} }),
    'sign-out': ({ registry, owner }) => registry.cancelSession(owner.session),
    'account change': ({ registry }) => registry.cancelUser(7),
    quit: ({ registry }) => registry.dispose(),
    // A crash may be followed by a close of the same window, and the second notice must not
    // dispose of the copy again.
    reload: ({ owner }) => owner.notices.emit('navigating'),
    'crash, then close': ({ owner }) => owner.notices.emit('crashed') && owner.notices.emit('closed'),
    // Here the timer fires although `now` stands still. In the next entry `now` moves on by
    // 300,000 ms and no timer fires, so the commit itself has to notice that the copy is too old.
    timer: () => t.mock.timers.tick(300_000),
    'late timer': () => (time += 300_000),
  };
  for (const [name, end] of Object.entries(ends)) {
    const pending = await issued({ now: () => time });
    await end(pending);
    await assert.rejects(pending.registry.commit(pending.owner, pending.token, save), EXPIRED, name);
    assert.equal(pending.disposals(), 1, name);
  }
});

test('a running publication keeps its window busy, and a cancel waits for its result', async () => {
  // The limit of one lets a second window run into the full registry, and `retained` makes the
  // disposal count as incomplete.
  const { registry, owner, token } = await issued({ limit: 1 }, () => ({ retained: true }));
  const publishing = Promise.withResolvers<typeof SAVED>();
  const commit = registry.commit(owner, token, () => publishing.promise);
  // The same window is refused because its copy is being published, another window because the
  // only place is taken.
  await assert.rejects(registry.issue(owner, { dispose() {} }), /still finishing/);
  await assert.rejects(registry.issue(newOwner(), { dispose() {} }), /Finish a pending file check/);
  // Both start before the publication is resolved and are not awaited here, otherwise the test
  // would wait for itself.
  const [cancel, quit] = [registry.cancel(owner, token), registry.dispose()];
  publishing.resolve(SAVED);
  const warning = 'The copy was saved. Cleanup is pending.';
  // The file exists, but `ok` turns false because the disposal left something behind.
  assert.deepEqual(await commit, { ...SAVED, ok: false, partial: true, cleanupIncomplete: true, warning });
  assert.deepEqual(await cancel, await commit);
  assert.deepEqual(await quit, { cleanupIncomplete: true });
  await assert.rejects(registry.issue(owner, { dispose() {} }), EXPIRED);
});

test('a publication without a receipt fails, and a failed disposal does not block the window', async () => {
  // The publisher's result lacks `artifactCreated`, so it is refused in spite of its `ok`. The
  // failed disposal is reported on that same error instead of replacing it.
  const { registry, owner, token } = await issued({}, () => Promise.reject(new Error('In use')));
  await assert.rejects(
    registry.commit(owner, token, async () => ({ ok: true })),
    { code: 'QEL_REVIEW_COPY_RESULT', cleanupIncomplete: true },
  );
  assert.match(await registry.issue(owner, { dispose() {} }), /^[\da-f]{64}$/);
});

test('a check that is cancelled while it runs gives no token, and its late value is disposed of', async () => {
  // The registry hands over finished copies, so a check that is still running can be tested only
  // on the tokens themselves.
  const tokens = createPendingTokens((reason) => new Error(reason));
  const owner = newOwner();
  const dispose = test.mock.fn();
  const checking = Promise.withResolvers<{ dispose(): void }>();
  // The rejection is awaited at the end but gets its handler now, before the cancel can cause it.
  const refused = assert.rejects(
    tokens.prepare(owner, () => checking.promise, 'first'),
    /canceled/,
  );
  assert.equal(await tokens.cancel(owner, { requestId: 'other' }), null);
  // No token exists while the check runs, so the request's own id has to name it.
  const cancel = tokens.cancel(owner, { requestId: 'first' });
  checking.resolve({ dispose });
  assert.deepEqual(await cancel, { cleanupIncomplete: false });
  assert.equal(dispose.mock.callCount(), 1);
  await refused;
});
