/*
 * Drives `trackSessionActivity` with a mocked clock and a fake host, and checks what it asks and
 * when it reports the end of the session. `track` sets up the host, the event source and the
 * counters; the tests then alternate `work`, which fires an event, with `pass`, which moves the
 * clock and lets answers arrive. A test can replace a channel of `host` midway, because `ask`
 * looks it up at each call.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { trackSessionActivity } from './session-activity.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** A host whose session lives for an hour after each touch, unless the test gives a channel another answer. */
function track(t: TestContext) {
  // The mocked date starts at 0, so `HOUR` also serves as the first expiry time.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const asked: string[] = [];
  let expiresAt = HOUR;
  const host: Record<'touch' | 'session', () => unknown> = {
    touch() {
      expiresAt = Date.now() + HOUR;
      return { ok: true, idleExpiresAt: expiresAt };
    },
    session: () => ({ ok: Date.now() < expiresAt, session: { idleExpiresAt: expiresAt } }),
  };
  async function ask(channel: keyof typeof host): Promise<never> {
    // Noted before the host answers, so a request that throws is listed too.
    asked.push(`${channel} ${Date.now() / MINUTE}`);
    return (await host[channel]()) as never;
  }
  const events = new EventTarget();
  let ends = 0;
  const stop = trackSessionActivity({
    api: { authTouch: () => ask('touch'), authGetSession: () => ask('session') },
    session: { idleExpiresAt: HOUR },
    onExpired: () => ends++,
    events,
  });
  return {
    asked,
    host,
    stop,
    ends: () => ends,
    work: (event = 'keydown') => events.dispatchEvent(new Event(event)),
    async pass(minutes: number) {
      t.mock.timers.tick(minutes * MINUTE);
      // `tick` runs timers synchronously, but the answers are promises: these turns let them
      // settle.
      for (let turn = 0; turn < 9; turn++) await null;
    },
  };
}

test('work keeps the session alive with one touch in five minutes; without work it ends after an hour', async (t) => {
  const { asked, ends, work, pass } = track(t);
  for (let minute = 0; minute < 12; minute++) {
    work(minute < 10 ? 'keydown' : 'timeupdate'); // Watching a video is work, too.
    await pass(1);
  }
  assert.deepEqual(asked, ['touch 5', 'touch 10']);
  // The touch in minute 10 moved the expiry to minute 70. The loop ended at 12, so this reaches
  // 69.
  await pass(57);
  assert.equal(ends(), 0);
  await pass(1);
  assert.deepEqual([asked.at(-1), ends()], ['session 70', 1]);
  work();
  await pass(HOUR);
  assert.equal(asked.length, 3);
});

test('only the host ends a session', async (t) => {
  const { asked, host, ends, work, pass } = track(t);
  // During a restore the host refuses `auth:touch`, although the session is still valid.
  host.touch = () => {
    throw new Error('The workspace is held.');
  };
  await pass(6);
  work();
  await pass(0);
  assert.deepEqual([asked, ends()], [['touch 6', 'session 6'], 0]);

  host.touch = () => ({ ok: false, error: 'Not authenticated.' });
  // Six minutes after the last touch, the next one is due again. Its refusal ends the session
  // without a `session` request.
  await pass(6);
  work();
  await pass(0);
  assert.equal(ends(), 1);
});

test('after a sign-out nothing is asked, and a late answer ends nothing', async (t) => {
  const { asked, host, stop, ends, work, pass } = track(t);
  let answer: (answer: unknown) => void = () => {};
  const answered = new Promise((resolve) => {
    answer = resolve;
  });
  host.touch = () => answered;
  await pass(5);
  work();
  stop();
  answer({ ok: false, error: 'Not authenticated.' });
  await pass(120);
  work();
  assert.deepEqual([asked, ends()], [['touch 5'], 0]);
});
