import assert from 'node:assert/strict';
import { test } from 'node:test';
import { singleFlight } from './flow.ts';

test('calls during a run share it, and a failed run does not block the next', async () => {
  let runs = 0;
  const run = singleFlight(async () => {
    runs += 1;
    if (runs === 1) throw new Error('first');
    return runs;
  });
  assert.deepEqual(
    (await Promise.allSettled([run(), run()])).map((answer) => answer.status),
    ['rejected', 'rejected'],
  );
  assert.equal(await run(), 2);
});
