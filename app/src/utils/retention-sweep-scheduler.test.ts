/*
 * Runs the scheduler on mocked timers against a scripted list of sweep results, so hours pass at
 * once. Each check moves the clock on and compares the total number of sweeps so far.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { startRetentionSweeps } from './retention-sweep-scheduler.ts';

const MINUTE = 60_000;

test('a sweep that was put off is tried again soon, any other after hours', async (t) => {
  mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  t.after(() => mock.timers.reset());
  const answers = [{ deferred: true }, new Error('disk full'), { deferred: true }, {}, {}];
  let sweeps = 0;
  const stop = startRetentionSweeps(async () => {
    const answer = answers[sweeps++] ?? {};
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const sweepsAfter = async (milliseconds: number) => {
    mock.timers.tick(milliseconds);
    // A tick fires timers synchronously, but the retry is set only after the sweep's promise
    // settles; this real turn of the event loop lets that happen.
    await turn();
    return sweeps;
  };
  assert.equal(await sweepsAfter(1999), 0);
  assert.equal(await sweepsAfter(1), 1);
  assert.equal(await sweepsAfter(15 * MINUTE), 2);
  // The second sweep threw, so no retry was set.
  assert.equal(await sweepsAfter(60 * MINUTE), 2);
  // 15 + 60 + 165 minutes reach the four-hour interval.
  assert.equal(await sweepsAfter(165 * MINUTE), 3);
  assert.equal(await sweepsAfter(15 * MINUTE), 4);
  assert.equal(await sweepsAfter(60 * MINUTE), 4);
  stop();
  assert.equal(await sweepsAfter(600 * MINUTE), 4);
});
