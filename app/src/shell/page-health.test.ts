/*
 * Drives `watchForHangs` with a mocked clock and a ping that stays open until the test rejects it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { watchForHangs } from './page-health.ts';

test('a page is told as unresponsive only after long silence, and once as responsive', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const told: string[] = [];
  let answer = () => {};
  const send = () =>
    new Promise<never>((_resolve, reject) => (answer = () => reject(new Error('reloading'))));
  const stop = watchForHangs({ send }, (notice) => told.push(notice));

  const pass = async (seconds: number) => {
    t.mock.timers.tick(seconds * 1000);
    await setImmediate();
  };
  await pass(5);
  // The first tick sent the ping, so it has waited 10 seconds, below the limit of 15.
  await pass(10);
  answer();
  await pass(0);
  assert.deepEqual(told, []);
  // The new ping waits 55 seconds, yet only the tick at exactly 15 reports.
  await pass(60);
  answer();
  await pass(0);
  assert.deepEqual(told, ['unresponsive', 'responsive']);
  stop();
});
