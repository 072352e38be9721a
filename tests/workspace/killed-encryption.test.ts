import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertWhole, copyOf, forEachStep, makeWorkspaces, run, start } from './interrupted-encryption.ts';

const small = makeWorkspaces(50);

for (const [task, form] of [
  ['enable', 'plain'],
  ['disable', 'encrypted'],
  ['enable failing', 'plain'],
  ['disable failing', 'encrypted'],
] as const) {
  test(`a workspace is whole after a crash at any step: ${task}`, async () => {
    const { [form]: workspace } = await small;
    const finished = await run(task, copyOf(workspace));
    const forms = new Set<boolean>();
    // Until it fails, a failing change takes the steps of one that succeeds.
    await forEachStep(Number(finished?.failedAt) + 1, Number(finished?.steps), async (step) => {
      const dataDir = copyOf(workspace);
      assert.equal(await run(task, dataDir, { number: step }), null, `Not killed at step ${step}.`);
      forms.add(await assertWhole(dataDir, { rows: 50, moment: `${task}, step ${step}` }));
    });
    assert.equal(forms.size, 2);
  });
}

test('a workspace is whole after a crash inside the rewriting of the database', async () => {
  const rows = 24_000; // More than SQLite's cache holds, so that it also writes pages before the end.
  const { plain, encrypted } = await makeWorkspaces(rows);
  let killed = 0;
  for (const [task, workspace] of [
    ['enable', plain],
    ['disable', encrypted],
  ] as const) {
    for (const killInRekey of ['journal 0.1', 'journal 0.9', 'page 0', 'page 0.3', 'page 0.9']) {
      const dataDir = copyOf(workspace);
      if (!(await run(task, dataDir, { killInRekey }))) killed++;
      await assertWhole(dataDir, { rows, moment: `${task}, ${killInRekey}` });
    }
  }
  assert.ok(killed >= 8, `Only ${killed} were killed.`);
});

test('a recovery that crashes is finished by the next one', async () => {
  const rows = 3000;
  const { encrypted } = await makeWorkspaces(rows);
  let broken: string;
  do {
    broken = copyOf(encrypted); // The rewriting may end before the child sees it begin.
  } while (await run('disable', broken, { killInRekey: 'page 0' }));
  const finished = await start(copyOf(broken));
  await forEachStep(1, Number(finished?.steps), async (step) => {
    const dataDir = copyOf(broken);
    assert.equal(await start(dataDir, step), null, `Not killed at step ${step}.`);
    await assertWhole(dataDir, { rows, moment: `recovery, step ${step}` });
  });
});
