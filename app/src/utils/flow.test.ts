/*
 * Checks both helpers without real waiting: shared calls are told apart by a run counter, and idle
 * time passes by ticking mocked timers from inside the work.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { singleFlight, withIdleTimeout } from './flow.ts';

test('calls during a run share it, and a failed run does not block the next', async () => {
  let runs = 0;
  const run = singleFlight(async () => {
    runs += 1;
    if (runs === 1) throw new Error('first');
    return runs;
  });
  // Both calls start before the first run settles. Without sharing, the second would be run 2 and
  // be fulfilled.
  assert.deepEqual(
    (await Promise.allSettled([run(), run()])).map((answer) => answer.status),
    ['rejected', 'rejected'],
  );
  assert.equal(await run(), 2);
});

test('an idle time limit counts from the last progress', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const workWithPauses = (...pauses: number[]) =>
    withIdleTimeout(
      async (onProgress) => {
        for (const pause of pauses) {
          t.mock.timers.tick(pause);
          onProgress();
        }
      },
      100,
      'Timed out',
    );
  // The pauses total 297 ms, yet none reaches 100. Below, the second pause does, so the timer
  // fires before `onProgress` can restart it.
  await workWithPauses(99, 99, 99);
  await assert.rejects(workWithPauses(99, 100), /Timed out/);
});
