import assert from 'node:assert/strict';
import { test } from 'node:test';
import { forEachStep } from '../kill-at-change.ts';
import { copyOf, run, stateOf, template, zipPath } from './interrupted-restore.ts';

test('a restore for which the disk is full at any write is refused, and the workspace is as it was', async () => {
  await forEachStep(async (change) => {
    const home = copyOf(template);
    const outcome = await run(home, zipPath, 'full disk', change);
    assert.equal(stateOf(home), outcome === 'restored' ? 'new' : 'old', outcome);
    return outcome !== 'restored';
  });
});
