/*
 * Kills a restore at one change after another and checks which workspace the next start ends up
 * with.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { forEachStep } from '../kill-at-change.ts';
import {
  copyOf,
  damagedTemplate,
  dataDirOf,
  run,
  startAgain,
  stateOf,
  template,
  zipPath,
} from './interrupted-restore.ts';

test('a restore killed at any step leaves the old workspace or the new one to the next start', async () => {
  const ends = new Set<string | undefined>();
  await forEachStep(async (change) => {
    // Change 1 meets the sound workspace, change 2 the damaged one, and so on in turn.
    const home = copyOf(change % 2 ? template : damagedTemplate);
    const outcome = await run(home, zipPath, 'kill', change);
    await startAgain(home);
    const state = stateOf(home);
    ends.add(state);
    assert.equal(existsSync(join(dataDirOf(home), 'qel-restore-notes.json')), state === 'new');
    return outcome === '';
  });
  // If only one end occurred, the kills would have missed one side of the switch.
  assert.deepEqual([...ends].sort(), ['new', 'old']);
});
