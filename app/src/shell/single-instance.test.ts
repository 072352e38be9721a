/*
 * Plays out the lock between real processes. A small program built from SOURCE takes the lock in a
 * given folder and prints what happens to it, and the tests read those lines in turn. A fresh
 * temporary folder gives each test a key and socket name of its own. Where a test needs that name
 * or the reported launches, it takes the lock in its own process.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer, Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { buildProgram } from '../../../tests/build-program.ts';
import { type SecondLaunch, takeSingleInstance } from './single-instance.ts';

/**
 * The interval keeps the first process alive, because the lock's unreferenced server wouldn't.
 * With `closing`, the throw withholds the reply, so the other launch keeps waiting.
 */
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
    // One iterator serves all calls, so `say` gives the next line each time, and undefined once
    // the output has ended.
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

  // SIGKILL leaves `owner.json` behind, so the next launch must get in although a dead owner is
  // still recorded.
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
  // Once this line arrives, the second launch is connected and waiting. The kill cuts that
  // connection, so it reads '' instead of the reply password and tries to listen again.
  assert.equal(await first.say(), folder);
  first.child.kill();
  assert.equal(await next.say(), 'first');
  next.child.kill();
});

/** Takes the lock in this process, and learns its address as any local user could. */
async function takeLock(t: TestContext, folder: string) {
  // The mock still calls the real `listen` and records its arguments. The last call is the one
  // that got the name.
  const listen = t.mock.method(Server.prototype, 'listen');
  const launches: SecondLaunch[] = [];
  const release = await takeSingleInstance({
    folder,
    onSecondLaunch: (launch) => void launches.push(launch),
  });
  listen.mock.restore();
  assert.ok(release);
  t.after(release);
  return { release, launches, address: String(listen.mock.calls.at(-1)?.arguments[0]) };
}

test('a stranger who connects is dropped unheard, however much they send', async (t) => {
  const { folder, launch } = await prepareLaunches();
  const { address, launches } = await takeLock(t, folder);
  if (process.platform !== 'win32') assert.equal(statSync(join(folder, 'instance')).mode & 0o077, 0);
  // A wrong password with all its fields, an empty line, and a text without a line end that
  // exceeds the limit of 131,072 characters.
  for (const message of ['guess\0/bin/x\0/\n', '\n', 'x'.repeat(1_000_000)]) {
    const socket = connect(address).on('error', () => {});
    socket.resume().write(message);
    await new Promise((closed) => socket.on('close', closed));
  }
  assert.deepEqual(launches, []);
  assert.equal(await launch().say(), 'second');
  assert.equal(launches.length, 1);
});

const SQUATTERS: [what: string, onConnection: (socket: Socket) => void, isOwnerIdInUse: boolean][] = [
  ['stays silent', () => {}, false],
  ['echoes, while a live process has the id of a crashed owner', (socket) => socket.pipe(socket), true],
];
for (const [what, onConnection, isOwnerIdInUse] of SQUATTERS) {
  test(`a stranger who listens first and ${what} neither stops the start nor allows two`, async (t) => {
    const { folder, launch } = await prepareLaunches();
    const { address, release } = await takeLock(t, folder);
    const ownerFile = join(folder, 'instance', 'owner.json');
    const owner = readFileSync(ownerFile);
    release();
    // Releasing removed this file. Putting it back imitates a crash: the recorded id belongs to
    // this live test process, so the launch connects, and must reject its own password when it is
    // echoed.
    if (isOwnerIdInUse) writeFileSync(ownerFile, owner);
    const squatter = createServer((socket) => onConnection(socket.on('error', () => {})));
    await once(squatter.listen(address).unref(), 'listening');

    const first = launch();
    t.after(() => first.child.kill());
    let said = await first.say();
    while (said !== undefined && !/^(first|second)$/.test(said)) said = await first.say(); // Skips its log lines.
    assert.equal(said, 'first');
    squatter.close();
    // The squatter no longer listens on the old name, yet this launch must read the replaced key
    // and find the first one under the new name.
    assert.equal(await launch().say(), 'second');
  });
}
