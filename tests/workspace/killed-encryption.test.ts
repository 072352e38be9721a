/*
 * Lets each change run once while the workspace is copied before every step, then starts the
 * copies and expects each to be whole, be it plain or encrypted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertWhole, copyOf, crashAtEachStep, makeWorkspaces } from './interrupted-encryption.ts';

const small = makeWorkspaces(50);

for (const [task, form] of [
  ['enable', 'plain'],
  ['disable', 'encrypted'],
  ['enable failing', 'plain'],
  ['disable failing', 'encrypted'],
] as const) {
  test(`a workspace is whole after a crash at any step: ${task}`, async () => {
    const { [form]: workspace } = await small;
    const { told, crashed } = await crashAtEachStep({ task, dataDir: copyOf(workspace) });
    const interrupted = crashed.map((dataDir, index) => ({ dataDir, moment: `${task}, step ${index + 1}` }));
    // Until it fails, a failing change takes the steps of one that succeeds.
    const forms = await assertWhole(50, interrupted.slice(Number(told.failedAt)));
    // Both forms must turn up, or the copies would show only one side of the change.
    assert.equal(forms.size, 2);
  });
}
