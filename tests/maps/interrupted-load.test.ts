/*
 * Kills the loading of an offline map package at one change after another, and checks that the
 * next load finds a usable store and succeeds. The `before` hook writes the keys and packages and
 * builds the programs, which `load` then runs in child processes. Each trial works on its own copy
 * of a template folder: one load that may be killed, then one that must finish. Trials run in
 * batches until a load ends without being killed.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { OfflineMapStatus } from '../../app/src/shared/maps/offline-map-results.ts';
import { buildProgram } from '../build-program.ts';
import { backdateLock } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';
import { TEST_KEYS, writeMapPackage } from './map-package.ts';

const AT_ONCE = 4;

let [preload, program, keys] = ['', '', ''];
const packages: string[] = [];

before(async () => {
  const folder = newFolder('packages');
  keys = join(folder, 'keys.json');
  writeFileSync(keys, JSON.stringify(TEST_KEYS));
  // Written one after another, so that generation n stands at index n - 1, where `load` looks it
  // up.
  for (const generation of [1, 2, 3]) {
    packages.push(await writeMapPackage(join(folder, `${generation}.qelmap`), { generation }));
  }
  preload = await buildProgram('fault-in-any-thread', "import './tests/backup/fault-in-any-thread.ts';");
  program = await buildProgram('killed-load', "import './tests/maps/killed-load.ts';");
});

interface Outcome {
  readonly before: OfflineMapStatus;
  readonly after: OfflineMapStatus;
}

/** Loads a package in a process of its own. Returns null if the process was killed on the way. */
async function load(home: string, generation: number, change = 0): Promise<Outcome | null> {
  const root = join(home, 'offline-maps');
  const child = spawn(
    process.execPath,
    [
      `--import=${pathToFileURL(preload)}`,
      program,
      join(home, 'qel-data'),
      packages[generation - 1] ?? '',
      String(change),
    ],
    {
      env: { ...process.env, FAULT_FOLDER: root, KESTRUNE_MAP_KEYS: keys },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  // `close` comes after the output streams have ended, whereas `exit` could come while text is
  // still on its way.
  await once(child, 'close');
  for (const folder of [root, `${root}-control`]) backdateLock(folder);
  // The program writes a line break before its JSON, so the result stands alone on the last line
  // whatever was printed earlier. A child that ends without output leaves an empty string, on
  // which `JSON.parse` throws.
  const outcome = output.split('\n').at(-1) ?? '';
  return outcome === 'killed' ? null : JSON.parse(outcome);
}

// The number is the generation already in the template. With 0, generation 1 is killed and 2
// follows; with 1, generation 2 is killed and 3 follows.
for (const [name, installed] of [
  ['the first load', 0],
  ['a later load', 1],
] as const) {
  test(`${name}, killed at any step, leaves a sound store in which the next load succeeds`, async () => {
    const template = newFolder('workstation');
    if (installed) await load(template, installed);
    let steps = 0;
    for (let first = 1, isOver = false; !isOver; first += AT_ONCE) {
      const changes = Array.from({ length: AT_ONCE }, (_none, index) => first + index);
      const ends = await Promise.all(
        changes.map(async (change) => {
          const home = newFolder('workstation');
          cpSync(template, home, { recursive: true });
          const outcome = await load(home, installed + 1, change);
          const next = await load(home, installed + 2);
          assert.equal(next?.before.ok, true, `killed at change ${change}`);
          // An installed map must survive the kill. On the first load there was none to lose, so
          // either answer will do.
          assert.equal(next.before.ready || !installed, true);
          assert.deepEqual([next.after.ready, next.after.cleanupWarning], [true, null]);
          const left = readdirSync(join(home, 'offline-maps')).filter((entry) =>
            /^.import-|^[0-9a-f-]{36}$/.test(entry),
          );
          assert.ok(left.length <= 2, left.join());
          return outcome === null;
        }),
      );
      steps += ends.filter(Boolean).length;
      // A load that finished had fewer changes than the number it was given. With 10 changes, the
      // batch 9 to 12 yields two kills and two finished loads, so `steps` ends at 10.
      isOver = ends.includes(false);
    }
    // Without this, a kill that never struck would end the loop after one batch and pass.
    assert.ok(steps > 8, `${steps} steps`);
  });
}
