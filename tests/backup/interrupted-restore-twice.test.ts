/*
 * Kills a restore halfway, then kills the recovery from it at one step after another, and expects
 * the next full start to bring back the old workspace.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { forEachStep } from '../kill-at-change.ts';
import { copyOf, HALFWAY, run, startAgain, stateOf, template, zipPath } from './interrupted-restore.ts';

test('a killed restore is undone even if the next start is killed at any step', async () => {
  const halfway = copyOf(template);
  assert.equal(await run(halfway, zipPath, 'kill', HALFWAY), '');
  // Neither workspace is whole at this point.
  assert.equal(stateOf(halfway), undefined);
  await forEachStep(async (change) => {
    const home = copyOf(halfway);
    const outcome = await run(home, '', 'kill', change);
    await startAgain(home);
    assert.equal(stateOf(home), 'old');
    return outcome === '';
  });
});
