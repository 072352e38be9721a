/** `MAP_MB=2048` loads a package of that size; the smaller default is for a quick run. */
import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openOfflineMaps } from '../app/src/ipc/maps/open-offline-maps.ts';
import { vouchNotNamedByPage } from '../app/src/utils/files/index.ts';
import { emptyMap, TEST_KEYS, writeMapPackage } from '../tests/maps/map-package.ts';
import { newFolder } from '../tests/open-app.ts';
import { measure, median, report, timed } from './measure.ts';

const CHUNK_MB = 16;
// Set in this process, because the maps are opened here and not in a separate application.
process.env.KESTRUNE_MAP_KEYS = join(newFolder('keys'), 'keys.json');
writeFileSync(process.env.KESTRUNE_MAP_KEYS, JSON.stringify(TEST_KEYS));
const sizeMb = Number(process.env.MAP_MB ?? 256);
const folder = newFolder('packages');
/**
 * Random bytes don't compress, so the package really has the size that was asked for.
 */
const chunk = randomFillSync(Buffer.alloc(CHUNK_MB * 1024 ** 2));
/**
 * The archive starts with the real one from `emptyMap`, and the filling follows it. The size is
 * rounded up to whole chunks, so 250 MB becomes 16 chunks or 256 MB. All entries are the same
 * buffer, which keeps the list small in memory.
 */
const tiles = [
  emptyMap['ranges/town.pmtiles'] as Buffer,
  ...new Array(Math.ceil(sizeMb / CHUNK_MB)).fill(chunk),
];
const file = await writeMapPackage(join(folder, 'large.qelmap'), {
  files: { ...emptyMap, 'ranges/town.pmtiles': tiles },
});

/** The longest time in each load for which the host answered nobody. */
const longestWaits: number[] = [];

/**
 * Imports the package into a new workstation folder, so that no load finds the map of an earlier
 * one.
 */
async function load(): Promise<number> {
  const workstation = newFolder('workstation');
  const maps = openOfflineMaps(join(workstation, 'qel-data'));
  let last = performance.now();
  let longestWait = 0;
  const clock = setInterval(() => {
    const now = performance.now();
    // A tick is due after 1 ms, and what goes beyond that is time in which the event loop was
    // blocked: ticks at 100 and 131 give 30 ms.
    longestWait = Math.max(longestWait, now - last - 1);
    last = now;
  }, 1);
  const time = await timed(async () => {
    const { ready } = await maps.importFile(vouchNotNamedByPage(file));
    if (!ready) throw new Error('The map is not ready.');
  });
  // Stopped before closing and deleting, which aren't part of the load.
  clearInterval(clock);
  longestWaits.push(longestWait);
  await maps.close();
  rmSync(workstation, { recursive: true });
  return time;
}

/** The best of three: on a virtual machine, memory that was given back is slow to fault in again. */
async function bestTime(work: () => number | Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 3; run++) {
    // Writes pending data to disk first, so that one run doesn't pay for the writes of the run
    // before.
    execFileSync('sync');
    times.push(await work());
  }
  return Math.min(...times);
}

/**
 * Serves both as the shell command and as its description in the printed line.
 */
const reference = 'cp large.qelmap copy && openssl dgst -sha256 large.qelmap copy';
async function copyAndHash(): Promise<number> {
  const time = await timed(() => execFileSync('sh', ['-c', reference], { cwd: folder, stdio: 'ignore' }));
  rmSync(join(folder, 'copy'));
  return time;
}

await measure(
  `a map package of ${sizeMb} MB`,
  { reference: `times ${reference}`, limit: 1, rounds: 3 },
  async () => ({ ours: await bestTime(load), reference: await bestTime(copyAndHash) }),
);
// With the warm-up there are 4 rounds of 3 loads, so this is the median of 12 longest waits.
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
