/*
 * Records the order in which weighted tasks start and end when one of them fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { forEachBounded, hashWeight } from './bounded-work.ts';

test('a large file is hashed alone, and after a failure the running tasks end and no other starts', async () => {
  const events: string[] = [];
  // Only 70 MiB reaches the 64 MiB limit and takes all four units.
  const files = [10, 70, 1, 2, 3, 4, 5].map((mib) => ({ mib, sizeBytes: mib * 1024 ** 2 }));
  async function task({ mib }: (typeof files)[number]): Promise<void> {
    events.push(`+${mib}`);
    await nextTurn();
    if (mib === 1) throw new Error('Unreadable.');
    events.push(`-${mib}`);
  }
  await assert.rejects(forEachBounded(files, task, { weight: hashWeight }), /Unreadable/);
  // Tasks 1 to 4 fill the budget; the failure of 1 frees a unit, yet 5 never starts.
  assert.equal(events.join(' '), '+10 -10 +70 -70 +1 +2 +3 +4 -2 -3 -4');
});
