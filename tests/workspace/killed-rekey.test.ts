/*
 * Kills changes of encryption while SQLite rewrites the database, at moments given as parts of its
 * size, and checks that the next start gives a whole workspace. The second test breaks a workspace
 * in this way, then copies it before each step of its recovery and starts every copy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertWhole,
  copyOf,
  crashAtEachStep,
  type Interrupted,
  makeWorkspaces,
  run,
  startOf,
} from './interrupted-encryption.ts';

test('a workspace is whole after a crash inside the rewriting of the database', async () => {
  const rows = 16_000; // More than SQLite's cache of 16 MB holds, so that it also writes pages before the end.
  const { plain, encrypted } = await makeWorkspaces(rows);
  let killed = 0;
  async function killAtEachMoment(task: 'enable' | 'disable', workspace: string): Promise<Interrupted[]> {
    const interrupted: Interrupted[] = [];
    for (const killInRekey of ['journal 0.1', 'journal 0.9', 'page 0', 'page 0.3', 'page 0.9']) {
      const dataDir = copyOf(workspace);
      // Null means killed; a child that missed the moment has finished its change, and must be
      // whole as well.
      if (!(await run({ task, dataDir, killInRekey }))) killed++;
      interrupted.push({ dataDir, moment: `${task}, ${killInRekey}` });
    }
    return interrupted;
  }
  const interrupted = await Promise.all([
    killAtEachMoment('enable', plain),
    killAtEachMoment('disable', encrypted),
  ]);
  await assertWhole(rows, interrupted.flat());
  // Of the ten runs two may miss their moment.
  assert.ok(killed >= 8, `Only ${killed} were killed.`);
});

test('a recovery that crashes is finished by the next one', async () => {
  const rows = 3000;
  const { encrypted } = await makeWorkspaces(rows);
  let broken: string;
  // Each try needs a new copy, because one that wasn't killed is no longer encrypted.
  do {
    broken = copyOf(encrypted); // The rewriting may end before the child sees it begin.
  } while (await run({ task: 'disable', dataDir: broken, killInRekey: 'page 0' }));
  const { crashed } = await crashAtEachStep(startOf(broken));
  await assertWhole(
    rows,
    crashed.map((dataDir, index) => ({ dataDir, moment: `recovery, step ${index + 1}` })),
  );
});
