/*
 * Checks in which order queued writes and waiting requests go on, with promises settled by hand
 * and a list of events as the record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createLongWrites } from './long-writes.ts';

test('requests that write wait for every long write, a failed one too, and the others do not', async () => {
  const { run, wait, isRunning } = createLongWrites();
  const events: string[] = [];
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const failing = run(() => first.promise);
  const next = run(async () => {
    events.push('next begins');
    await second.promise;
    events.push('next ends');
  });
  for (const channel of ['case:getBundle', 'recon:eventList', 'dialog:showOpen', 'fileJob:cancel']) {
    assert.equal(wait(channel), undefined, channel);
  }
  // These ask while both writes are pending, so they must outlast the failed first one and then
  // the second.
  const written = Promise.all(
    ['case:update', 'case:setActive', 'recon:parseSource'].map((channel) =>
      wait(channel)?.then(() => events.push(channel)),
    ),
  );
  // The failure reaches only the first write's caller; the second still begins, as the events
  // show.
  first.reject(new Error('The drive is full.'));
  await assert.rejects(failing, /full/);
  second.resolve();
  await Promise.all([next, written]);
  assert.deepEqual(events, [
    'next begins',
    'next ends',
    'case:update',
    'case:setActive',
    'recon:parseSource',
  ]);
  assert.equal(isRunning(), false);
});
