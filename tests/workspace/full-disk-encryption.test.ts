import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertWhole,
  copyOf,
  ENCRYPTED,
  forEachStep,
  makeWorkspaces,
  PLAIN,
  run,
} from './interrupted-encryption.ts';

const workspaces = makeWorkspaces(50);

for (const [task, form, before, after] of [
  ['enable', 'plain', PLAIN, ENCRYPTED],
  ['disable', 'encrypted', ENCRYPTED, PLAIN],
] as const) {
  test(`a disk that fills up at any write leaves the workspace as it was: ${task}`, async () => {
    const { [form]: workspace } = await workspaces;
    const never = { number: 1e9, isFull: true };
    const finished = await run(task, copyOf(workspace), never);
    const outcomes = new Set<unknown>();
    await forEachStep(1, Number(finished?.steps), async (step) => {
      const dataDir = copyOf(workspace);
      const answer = await run(task, dataDir, { number: step, isFull: true });
      outcomes.add(answer?.ok);
      const moment = `${task}, full at step ${step}: ${JSON.stringify(answer)}`;
      assert.equal(answer?.isOpen, true, moment);
      await assertWhole(dataDir, { rows: 50, moment, forms: [answer?.ok ? after : before] });
    });
    assert.deepEqual(outcomes, new Set([true, false]));
  });
}
