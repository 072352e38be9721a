/*
 * Runs the registry of custody checks against a fake clock and hand-opened gates, so the order of
 * events is fixed without real waiting. The first test holds commits at one gate and looks at
 * which may start, which wait and how waiting ones end. The second cancels a check before it has a
 * token, then lets a finished one grow too old. Both tests set the time by assigning the variable
 * that the injected clock reads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { TokenOwner } from '../files/pending-tokens.ts';
import { createCustodyOperationRegistry } from './custody-operation-registry.ts';

/**
 * A new object for each call, so no two helpers share a window or a session by accident.
 */
const newOwner = () =>
  ({ window: { on: () => () => {} }, frame: 'main', session: { userId: 1 } }) as unknown as TokenOwner;

function newGate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

test('commits of one item take turns, and may be cancelled or expire while they wait', async () => {
  let time = 0;
  const registry = createCustodyOperationRegistry({ now: () => time, limit: 4 });
  const gate = newGate();
  const started: number[] = [];
  // The pending result is returned inside an object. Returned bare, it would be awaited along with
  // the helper, which would then hang until the gate opens.
  async function commit(itemKey: string, custodyEventId: number) {
    const owner = newOwner();
    const { operationToken } = await registry.prepare(owner, 'a', async () => ({ itemKey }));
    const result = registry.commit(owner, operationToken, async () => {
      started.push(custodyEventId);
      await gate.opened;
      return { custodyEventId };
    });
    return { owner, result, cancel: () => registry.cancel(owner, { operationToken }) };
  }
  const first = await commit('phone', 1);
  const canceled = await commit('phone', 2);
  const late = await commit('phone', 3);
  await commit('knife', 4);
  // Gives the queued promise callbacks a turn, so that commits that are free to start have
  // started.
  await turn();
  // Phone 2 and 3 wait behind phone 1, while the knife has its own queue.
  assert.deepEqual(started, [1, 4]);
  // The four unfinished commits, waiting ones included, fill the limit of 4.
  await assert.rejects(commit('coat', 5), { code: 'CUSTODY_OPERATION_CAPACITY' });
  await assert.rejects(registry.prepare(first.owner, 'b', assert.fail as never), /still finishing/);

  const cancels = Promise.all([first.cancel(), canceled.cancel()]);
  // The clock moves while phone 3 still waits. Phone 1 passed its expiry test before it started,
  // so it still records.
  time = 5 * 60_000;
  gate.open();
  await Promise.all([
    assert.rejects(canceled.result, /check was canceled/),
    assert.rejects(late.result, /expired while waiting/),
  ]);
  assert.deepEqual(await cancels, [
    { ok: true, canceled: false, committed: true, custodyEventId: 1, cleanupIncomplete: false },
    { ok: true, canceled: true },
  ]);
  assert.deepEqual(started, [1, 4]);
});

test('a running check is cancelled by its request id, and a ready one expires', async () => {
  let time = 0;
  const registry = createCustodyOperationRegistry({ now: () => time });
  const [owner, gate] = [newOwner(), newGate()];
  const check = () => gate.opened.then(() => ({ itemKey: 'phone' }));
  // The rejection handler is attached now, because the check is refused before the test awaits it.
  const refused = assert.rejects(registry.prepare(owner, 'a', check), /check was canceled/);
  assert.deepEqual(await registry.cancel(owner, { requestId: 'b' }), { ok: true, canceled: false });
  const canceling = registry.cancel(owner, { requestId: 'a' });
  await assert.rejects(registry.prepare(owner, 'b', check), /still finishing/);
  gate.open();
  assert.deepEqual(await canceling, { ok: true, canceled: true });
  await refused;

  const { operationToken } = await registry.prepare(owner, 'c', check);
  // The check was ready at time 0, and an age of exactly 300,000 ms already counts as expired.
  time = 5 * 60_000;
  await assert.rejects(registry.commit(owner, operationToken, assert.fail as never), /check expired\. Check/);
});
