/*
 * Checks the order of jobs and pauses by holding each job open until the test ends it. `begun`
 * records each start, and since the queue starts jobs through `setImmediate`, the tests let turns
 * of the event loop pass before they look at it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { createMaintenanceQueue } from './maintenance-queue.ts';

/** A queue whose jobs end when the test says so. */
function openQueue() {
  const queue = createMaintenanceQueue();
  const begun: string[] = [];
  const end = new Map<string, (error?: Error) => void>();
  const add = (key: string) =>
    queue.add(key, () => {
      begun.push(key);
      return new Promise<string>((resolve, reject) =>
        end.set(key, (error) => (error ? reject(error) : resolve(key))),
      );
    });
  const finish = async (key: string, error?: Error) => {
    end.get(key)?.(error);
    // The first turn is scheduled before the ended job schedules the next start, so only the
    // second surely comes after it.
    await turn();
    await turn();
  };
  return { queue, begun, add, finish };
}

test('queued jobs run one by one, each once, whatever becomes of the one before', async () => {
  const { begun, add, finish } = openQueue();
  const first = add('a');
  const failed = assert.rejects(first, /broken/);
  assert.equal(add('a'), first);
  const second = add('b');
  await turn();
  assert.deepEqual(begun, ['a']);
  await finish('a', new Error('broken'));
  await failed;
  assert.notEqual(add('a'), first);
  assert.deepEqual(begun, ['a', 'b']);
  await finish('b');
  assert.equal(await second, 'b');
  assert.deepEqual(begun, ['a', 'b', 'a']);
});

test('a pause waits for the job that runs and holds back the others until the last pause ends', async () => {
  const { queue, begun, add, finish } = openQueue();
  void add('a');
  void add('b');
  await turn();
  // The wait ends while `a` is still open, so the work isn't called: `assert.fail` would reject
  // without this code.
  await assert.rejects(
    queue.withPaused(async () => assert.fail(), { timeoutMs: 1 }),
    {
      code: 'QEL_MAINTENANCE_JOB_BUSY',
    },
  );
  let endPause = () => {};
  const outer = queue.withPaused(() => new Promise<void>((resolve) => (endPause = resolve)));
  await finish('a');
  // This inner pause raises the count from 1 to 2 and back, so `b` still has to wait.
  await queue.withPaused(async () => assert.deepEqual(begun, ['a']));
  await turn();
  assert.deepEqual(begun, ['a']);
  endPause();
  await outer;
  await turn();
  assert.deepEqual(begun, ['a', 'b']);
});
