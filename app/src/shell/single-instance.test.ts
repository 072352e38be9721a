import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { buildProgram } from '../../../tests/build-program.ts';

const SOURCE = `
  import { takeSingleInstance } from './app/src/shell/single-instance.ts';
  const onSecondLaunch = async (launch) => {
    console.log(launch.workingDirectory);
    if (process.argv[3] === 'closing') throw new Error('The window has gone.');
  };
  const release = await takeSingleInstance({ folder: process.argv[2], onSecondLaunch });
  console.log(release ? 'first' : 'second');
  if (release) setInterval(() => {}, 1000);
`;

async function prepareLaunches() {
  const program = await buildProgram('single-instance-launch', SOURCE);
  const folder = mkdtempSync(join(tmpdir(), `${'long'.repeat(40)}-`));
  const launch = (state = 'running') => {
    const child = spawn(process.execPath, [program, folder, state], {
      cwd: folder,
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
    return { child, say: async () => (await lines.next()).value };
  };
  return { folder, launch };
}

test('of many launches at once one stays and hears of the others, and its crash frees the place', async () => {
  const { folder, launch } = await prepareLaunches();
  const launches = Array.from({ length: 8 }, () => launch());
  const said = await Promise.all(launches.map(({ say }) => say()));
  assert.deepEqual(said.toSorted(), ['first', ...Array(7).fill('second')]);
  const first = launches[said.indexOf('first')] as (typeof launches)[number];
  for (let heard = 0; heard < 7; heard++) assert.equal(await first.say(), folder);

  first.child.kill('SIGKILL');
  await once(first.child, 'exit');
  const next = launch();
  assert.equal(await next.say(), 'first');
  next.child.kill('SIGKILL');
});

test('a launch during the end of the first takes its place', async () => {
  const { folder, launch } = await prepareLaunches();
  const first = launch('closing');
  assert.equal(await first.say(), 'first');
  const next = launch();
  assert.equal(await first.say(), folder);
  first.child.kill();
  assert.equal(await next.say(), 'first');
  next.child.kill();
});
