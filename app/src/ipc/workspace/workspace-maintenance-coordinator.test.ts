/*
 * These tests check how processes that share a data folder keep out of each other's way. An open
 * instance has a lease in `instances`, maintenance holds the folder `maintenance.lock` with its
 * `owner.json`, and what a dead process left is moved to `stale`. Where a crash or a true race
 * matters, a bundled child process plays the other instance. Where one exact moment matters, a
 * mocked file call lets the other side act just then. Ages are set through file times, so no test
 * has to wait for them.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'esbuild';
import { onWindows } from '../../../../tests/lacking.ts';
import { waitFor } from '../../../../tests/wait-for.ts';
import { codeOf, QelError } from '../../shared/errors.ts';
import { builtFile } from '../../utils/build-folder.ts';
import {
  assertWorkspaceDatabaseAccess,
  getWorkspaceMaintenanceStatus,
  registerWorkspaceInstance,
  withWorkspaceMaintenance,
} from './workspace-maintenance-coordinator.ts';

const ACTIVE = { code: 'QEL_WORKSPACE_MAINTENANCE_ACTIVE' };
const HOUR = 3_600_000;

/** In nanoseconds of the clock that all processes share. */
type Span = [from: number, to: number];

const newDataDir = () => mkdtempSync(join(tmpdir(), 'data-'));
const coordination = (dir: string, ...names: string[]) => join(dir, '.qel-coordination', ...names);
const quarantined = (dir: string) => readdirSync(coordination(dir, 'stale'));

function makeOlder(path: string, milliseconds: number): void {
  const then = new Date(Date.now() - milliseconds);
  utimesSync(path, then, then);
}

/** Another instance: a process that runs these lines, with `dir` and `workspace` at hand, and says `ready`. */
async function startInstance(t: TestContext, dir: string, lines: string): Promise<ChildProcess> {
  // The relative import in the child's code must resolve from the project folder, so a trailing
  // "build" or "build/x" is cut off: "/p/build/x" gives "/p".
  const projectFolder = builtFile().replace(/[\\/]build([\\/][^\\/]+)?$/, '');
  const outfile = join(newDataDir(), 'instance.mjs');
  const contents = `
    import * as workspace from './app/src/ipc/workspace/workspace-maintenance-coordinator.ts';
    const dir = ${JSON.stringify(dir)};
    const say = (message) => process.send(message);
    ${lines}`;
  const stdin = { contents, resolveDir: projectFolder };
  await build({ stdin, outfile, bundle: true, platform: 'node', format: 'esm', target: 'node20' });
  // The `ipc` channel gives the child `process.send`. Its errors go to this process's own error
  // output, so a crash there can be seen.
  const child = spawn(process.execPath, [outfile, '--local', dirname(outfile)], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  // Some instances keep themselves alive with an endless timer, so they must be killed even if the
  // test fails.
  t.after(() => child.kill('SIGKILL'));
  // Whatever the lines do before they say `ready`, such as registering or taking the lock, is done
  // when this returns.
  const [message] = await once(child, 'message');
  assert.equal(message, 'ready');
  return child;
}

/** Acts as another process would, right before the first such call on a path that begins so. */
function justBefore(
  t: TestContext,
  call: 'linkSync' | 'mkdirSync' | 'renameSync',
  path: string,
  act: () => void,
): void {
  const real = fs[call] as (...given: unknown[]) => unknown;
  // Named imports from `node:fs` see a replaced or restored method only after
  // `syncBuiltinESMExports`.
  const restore = () => {
    mocked.mock.restore();
    syncBuiltinESMExports();
  };
  const mocked = t.mock.method(fs, call, (...given: unknown[]) => {
    // Renames and links take two paths, and either may be the one waited for.
    if (given.some((value) => String(value).startsWith(path))) {
      // Restored before acting, so that `act` uses the real calls and the interruption happens
      // once.
      restore();
      act();
    }
    return real(...given);
  });
  syncBuiltinESMExports();
  // Covers a test in which the awaited call never comes.
  t.after(restore);
}

async function kill(child: ChildProcess): Promise<void> {
  child.kill('SIGKILL');
  // Until the exit is reported, the process id may still count as alive.
  await once(child, 'exit');
}

describe('instances that share a data directory', () => {
  test('maintenance refuses while another instance is open, but not once that has crashed', async (t) => {
    const dir = newDataDir();
    const release = registerWorkspaceInstance(dir, { version: '1.2' });
    const other = await startInstance(
      t,
      dir,
      `workspace.registerWorkspaceInstance(dir, { version: '1' });
      say('ready');
      setInterval(() => {}, 1000);`,
    );
    assert.equal(getWorkspaceMaintenanceStatus(dir).activeInstances.length, 2);
    // Two instances are open, but the caller's own lease doesn't count against it, so one is left.
    const refusal = { code: 'QEL_WORKSPACE_IN_USE', details: { dataDir: dir, activeInstanceCount: 1 } };
    await assert.rejects(
      withWorkspaceMaintenance(dir, 'reset', () => assert.fail('ran')),
      refusal,
    );
    // A refused attempt must give its lock back, or it would shut out everyone else.
    assert.equal(getWorkspaceMaintenanceStatus(dir).maintenanceActive, false);

    await kill(other);
    // The killed instance could not remove its lease, but a lease whose process is gone no longer
    // counts.
    assert.equal(await withWorkspaceMaintenance(dir, 'reset', () => 'done'), 'done');
    release();
    // Releasing twice must do no harm.
    release();
    assert.deepEqual(readdirSync(coordination(dir, 'instances')), []);
  });

  test('a holder killed while it maintains leaves nothing that stays locked', async (t) => {
    const dir = newDataDir();
    // The work never ends, so the holder still has the lock when it is killed.
    const holder = await startInstance(
      t,
      dir,
      `await workspace.withWorkspaceMaintenance(dir, 'database restore', () => {
        say('ready');
        return new Promise(() => setInterval(() => {}, 1000));
      });`,
    );
    const refusal = { ...ACTIVE, details: { dataDir: dir, operation: 'database restore' } };
    assert.throws(() => assertWorkspaceDatabaseAccess(dir), refusal);
    assert.throws(() => registerWorkspaceInstance(dir, { version: '1' }), ACTIVE);
    await assert.rejects(
      withWorkspaceMaintenance(dir, 'reset', () => assert.fail('ran')),
      ACTIVE,
    );
    assert.equal(getWorkspaceMaintenanceStatus(dir).maintenance?.pid, holder.pid);

    await kill(holder);
    // The holder's process is gone, so the first check gets through without waiting for the lock
    // to age.
    assertWorkspaceDatabaseAccess(dir);
    assert.equal(await withWorkspaceMaintenance(dir, 'reset', () => 'done'), 'done');
    // The lock is put away, not deleted, under its old name with a time and a random id added.
    assert.match(quarantined(dir).join(), /^maintenance\.lock-\d+-[0-9a-f-]+\.stale$/);
  });

  test('an instance that opens while maintenance begins never runs beside it', async (t) => {
    const dir = newDataDir();
    // The other instance opens 40 times, each time for half a millisecond (5e5 ns) after a random
    // pause, and notes when it was open. Being refused during maintenance is expected; any other
    // error ends it.
    const other = await startInstance(
      t,
      dir,
      `say('ready');
      const now = () => Number(process.hrtime.bigint());
      const spans = [];
      while (spans.length < 40) {
        await new Promise((resolve) => setTimeout(resolve, Math.random() * 3));
        try {
          const release = workspace.registerWorkspaceInstance(dir, { version: '1' });
          const from = now();
          while (now() < from + 5e5);
          spans.push([from, now()]);
          release();
        } catch (error) {
          if (error.code !== '${ACTIVE.code}') throw error;
        }
      }
      say(spans);`,
    );
    let opened: Span[] | undefined;
    other.once('message', (spans: Span[]) => {
      opened = spans;
    });
    const now = () => Number(process.hrtime.bigint());
    const maintained: Span[] = [];
    // Also ends when the other instance has crashed, which would otherwise leave this loop running
    // for good.
    while (!opened && other.exitCode === null) {
      await wait(Math.random() * 3);
      await withWorkspaceMaintenance(dir, 'race', () => {
        const from = now();
        // Spins without giving up the thread, so that the span is truly occupied for half a
        // millisecond.
        while (now() < from + 5e5);
        maintained.push([from, now()]);
      }).catch((error) => {
        // While the other instance looks at it, Windows may keep the last lock's folder for a moment.
        if (!onWindows || codeOf(error) !== ACTIVE.code) assert.equal(codeOf(error), 'QEL_WORKSPACE_IN_USE');
      });
    }
    // Without a single span of maintenance the comparison below would pass and prove nothing.
    assert.ok(opened && maintained.length > 0);
    // Two spans overlap if each begins before the other ends: 10–20 and 15–25 do, 10–20 and 20–30
    // don't.
    const together = opened.filter(([from, to]) => maintained.some((span) => from < span[1] && span[0] < to));
    assert.deepEqual(together, []);
  });

  test('whichever of the two comes an instant later gives way', async (t) => {
    const dir = newDataDir();
    const [lock, instances] = [coordination(dir, 'maintenance.lock'), coordination(dir, 'instances')];
    // The lock appears just before the lease is put in place, so registering must look for it
    // again afterwards and take its lease back.
    justBefore(t, 'renameSync', instances, () => mkdirSync(lock));
    assert.throws(() => registerWorkspaceInstance(dir, { version: '1' }), ACTIVE);
    assert.deepEqual(readdirSync(instances), []);

    // A lock without an owner would hold for another half a minute and spoil the second half.
    rmSync(lock, { recursive: true });
    const record = JSON.stringify({ pid: process.pid });
    // Now the lease appears just before the lock is created. It carries the id of this live
    // process, so maintenance has to count it and remove its own lock.
    justBefore(t, 'mkdirSync', lock, () => writeFileSync(join(instances, 'other.json'), record));
    const maintenance = withWorkspaceMaintenance(dir, 'reset', () => assert.fail('ran'));
    await assert.rejects(maintenance, { code: 'QEL_WORKSPACE_IN_USE' });
    assert.equal(existsSync(lock), false);
  });

  test('a lock that changes hands at the wrong moment stays with its new holder', async (t) => {
    const dir = newDataDir();
    const owner = coordination(dir, 'maintenance.lock', 'owner.json');
    const takeOver = () => writeFileSync(owner, JSON.stringify({ pid: process.pid, token: 'new' }));
    const isStillTheirs = () => readFileSync(owner, 'utf8').includes('new');

    // The computer slept between creating the lock and writing its owner.
    justBefore(t, 'linkSync', dirname(owner), takeOver);
    // A link can't replace an existing file, so writing the owner fails once another holder has
    // written theirs.
    await assert.rejects(
      withWorkspaceMaintenance(dir, 'reset', () => assert.fail('ran')),
      ACTIVE,
    );
    assert.ok(isStillTheirs());

    // The old holder is found dead, but someone else has found that, too.
    writeFileSync(owner, JSON.stringify({ pid: process.pid, token: 'old' }));
    // Whether a holder lives is asked through `process.kill`, and ESRCH means that there is no
    // such process. The owner changes during that very question.
    t.mock.method(process, 'kill', () => {
      takeOver();
      throw new QelError('ESRCH', 'No such process.');
    });
    assert.throws(() => assertWorkspaceDatabaseAccess(dir), ACTIVE);
    // The answer was about the token "old". It must not cost the holder with the token "new" its
    // lock.
    assert.ok(isStillTheirs());
  });

  test('only the maintenance itself may use the database meanwhile', async () => {
    const dir = newDataDir();
    let goOn = () => {};
    const outsideHasAsked = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    // Not awaited, so that the test can ask from outside while the work is under way.
    const maintenance = withWorkspaceMaintenance(dir, 'reset', async () => {
      assertWorkspaceDatabaseAccess(dir);
      await outsideHasAsked;
      // The permission must outlast an `await` within the work.
      assertWorkspaceDatabaseAccess(dir);
      // Maintenance can't be nested, and the refused attempt must not end the permission of the
      // one around it.
      await assert.rejects(
        withWorkspaceMaintenance(dir, 'another', () => assert.fail('ran')),
        ACTIVE,
      );
      assertWorkspaceDatabaseAccess(dir);
    });
    // Maintenance pauses the queued jobs before it takes the lock.
    await waitFor('the lock', () => getWorkspaceMaintenanceStatus(dir).maintenanceActive);
    // The same process is refused here, so the permission goes with the running work and not with
    // the process id.
    assert.throws(() => assertWorkspaceDatabaseAccess(dir), ACTIVE);
    goOn();
    await maintenance;
    assertWorkspaceDatabaseAccess(dir);
  });
});

describe('what a crash can leave behind', () => {
  test('a lock without an owner holds for half a minute', () => {
    const dir = newDataDir();
    const lock = coordination(dir, 'maintenance.lock');
    mkdirSync(lock, { recursive: true });
    // A holder creates the folder before it writes its owner, so a young lock without one may
    // still be in use: 25 s is too young to remove, 35 s is not.
    makeOlder(lock, 25_000);
    assert.throws(() => assertWorkspaceDatabaseAccess(dir), ACTIVE);
    makeOlder(lock, 35_000);
    registerWorkspaceInstance(dir, { version: '1' })();
    assert.equal(existsSync(lock), false);
  });

  test('a lease of an earlier process with our id is replaced', () => {
    const dir = newDataDir();
    mkdirSync(coordination(dir, 'instances'), { recursive: true });
    // The id belongs to a live process, this one, so asking whether it lives would never clear
    // this lease.
    writeFileSync(coordination(dir, 'instances', 'old.json'), JSON.stringify({ pid: process.pid }));
    const release = registerWorkspaceInstance(dir, { version: '1' });
    assert.equal(getWorkspaceMaintenanceStatus(dir).activeInstances.length, 1);
    assert.match(quarantined(dir).join(), /^replaced-old\.json-/);
    release();
  });

  test('an unreadable lease counts for ten minutes', async () => {
    const dir = newDataDir();
    const lease = coordination(dir, 'instances', 'half.json');
    mkdirSync(dirname(lease), { recursive: true });
    // A record cut off in the middle names no process, so only its age can tell when it stops
    // counting.
    writeFileSync(lease, '{"pid":');
    const maintain = () => withWorkspaceMaintenance(dir, 'reset', () => 'done');
    await assert.rejects(maintain(), { code: 'QEL_WORKSPACE_IN_USE' });
    makeOlder(lease, HOUR);
    assert.equal(await maintain(), 'done');
  });

  test('what was put away is deleted after a day', () => {
    const dir = newDataDir();
    const stale = coordination(dir, 'stale');
    mkdirSync(stale, { recursive: true });
    const uuid = crypto.randomUUID();
    // The name tells when something was put away, in milliseconds.
    const named = (hours: number) => `lease.json-${Date.now() - hours * HOUR}-${uuid}.stale`;
    const [old, recent] = [named(25), named(23)];
    for (const name of [old, recent, 'unnamed-old', 'unnamed-new'])
      mkdirSync(join(stale, name, 'in'), { recursive: true });
    // The file time says 25 hours but the name says 23, and the name decides. Only folders without
    // a time in their name go by the file time.
    makeOlder(join(stale, recent), 25 * HOUR);
    makeOlder(join(stale, 'unnamed-old'), 25 * HOUR);
    // Asking for the status is enough to clear out what is too old.
    getWorkspaceMaintenanceStatus(dir);
    assert.deepEqual(quarantined(dir).sort(), [recent, 'unnamed-new'].sort());
  });
});

test('the heartbeat keeps a lease fresh, and doesn’t bring back one that was deleted', (t) => {
  // Only the interval is mocked. The clock stays real, so ages are still measured against the true
  // time.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const dir = newDataDir();
  const release = registerWorkspaceInstance(dir, { version: '1' });
  const [name = ''] = readdirSync(coordination(dir, 'instances'));
  const lease = coordination(dir, 'instances', name);
  makeOlder(lease, HOUR);
  t.mock.timers.tick(60_000);
  const [instance] = getWorkspaceMaintenanceStatus(dir).activeInstances;
  // A missing age counts as an hour and fails the check.
  assert.ok((instance?.heartbeatAgeMs ?? HOUR) < 30_000);
  rmSync(lease);
  // A heartbeat that wrote the file anew would make a removed instance count as open again.
  t.mock.timers.tick(60_000);
  assert.equal(existsSync(lease), false);
  release();
});

test('maintenance on a full disk names the cause and leaves no lock', async (t) => {
  const dir = newDataDir();
  // Every write fails as on a full disk, so the lock's owner can't be recorded.
  const write = t.mock.method(fs, 'writeFileSync', () => {
    throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  });
  syncBuiltinESMExports();
  const refused = withWorkspaceMaintenance(dir, 'case-purge', () => assert.fail('The work ran.'));
  // The real call is put back before the status is read, whether or not the check held.
  await assert.rejects(refused, { code: 'QEL_WORKSPACE_DISK_FULL' }).finally(() => {
    write.mock.restore();
    syncBuiltinESMExports();
  });
  assert.equal(getWorkspaceMaintenanceStatus(dir).maintenanceActive, false);
});
