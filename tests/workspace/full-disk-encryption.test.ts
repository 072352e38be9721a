/*
 * Fills the disk at each write of a change of encryption, one write per run. A first run counts
 * the writes, then each number gets a job with its own copy of the workspace. A change that
 * answers ok must leave the new form, a failed one the old.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertWhole,
  copyOf,
  ENCRYPTED,
  makeWorkspaces,
  PLAIN,
  run,
  runEach,
} from './interrupted-encryption.ts';

const workspaces = makeWorkspaces(50);

for (const [task, form, before, after] of [
  ['enable', 'plain', PLAIN, ENCRYPTED],
  ['disable', 'encrypted', ENCRYPTED, PLAIN],
] as const) {
  test(`a disk that fills up at any write leaves the workspace as it was: ${task}`, async () => {
    const { [form]: workspace } = await workspaces;
    // Far out of reach, but not 0, so that only writes are counted.
    const finished = await run({ task, dataDir: copyOf(workspace), fullAt: 1e9 });
    const jobs = Array.from({ length: Number(finished?.steps) }, (_, index) => {
      return { task, dataDir: copyOf(workspace), fullAt: index + 1 };
    });
    const answers = await runEach(jobs);
    const interrupted = jobs.map(({ dataDir, fullAt }, index) => {
      const answer = answers[index];
      const moment = `${task}, full at step ${fullAt}: ${JSON.stringify(answer)}`;
      assert.equal(answer?.isOpen, true, moment);
      return { dataDir, moment, forms: [answer.ok ? after : before] };
    });
    await assertWhole(50, interrupted);
    // Some writes must be fatal to the change and others not.
    assert.deepEqual(new Set(answers.map(({ ok }) => ok)), new Set([true, false]));
  });
}
