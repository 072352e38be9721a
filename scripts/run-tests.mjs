/**
 * Runs test bundles side by side, longest first, and ends with Node's summary. `test.mjs` starts it on our runtime:
 *   node scripts/run-tests.mjs [--windows] BUNDLE...
 * `node --test` can't do this: it sorts the files by name.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { dirname, join, resolve, win32 } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { fileURLToPath } from 'node:url';

const underWine = process.argv[2] === '--windows';
const bundles = process.argv.slice(underWine ? 3 : 2);
const folder = dirname(bundles[0]);
const durationsFile = join(folder, underWine ? 'windows-test-durations.json' : 'test-durations.json');
/** Milliseconds by bundle name, from earlier runs. */
const durations = existsSync(durationsFile) ? JSON.parse(readFileSync(durationsFile, 'utf8')) : {};

/**
 * In a fresh checkout, only the names tell which tests take longest. Most of those kill a process at each of its steps
 * in turn.
 */
const GUESSES = [
  [/^tests-(backup-interrupted-restore|recon-interrupted-videos|maps-interrupted-intake)/, 180_000],
  [/^tests-.*(interrupted|killed|full-disk)/, 60_000],
  [/^ipc-recon/, 40_000],
  [/^tests-/, 20_000],
  [/./, 10_000],
];
const expectedDuration = (bundle) =>
  durations[basename(bundle)] ?? GUESSES.find(([names]) => names.test(basename(bundle)))[1];

/** Windows' Node.js, too, names its bundle by the whole path. */
const { basename } = win32;

let loadFirst = import.meta.resolve('./test-folders.mjs');
if (underWine) {
  process.execPath = fileURLToPath(new URL('windows-node.sh', import.meta.url)); // What `run` starts for each bundle.
  loadFirst = loadFirst.replace('file:///', 'file:///Z:/'); // Wine's name for the root folder.
}

/** Holds back what a bundle prints (mostly the host's log) and passes it on only if the bundle fails. */
async function* withoutOutputOfPassing(events) {
  const held = new Map();
  for await (const event of events) {
    const { type, data } = event;
    if (type === 'test:stdout' || type === 'test:stderr') {
      const bundle = resolve(data.file);
      if (!held.has(bundle)) held.set(bundle, []);
      held.get(bundle).push(event);
    } else if (type === 'test:summary' && data.file) {
      durations[basename(data.file)] = Math.round(data.duration_ms);
      const bundle = join(folder, basename(data.file));
      if (!data.success) yield* held.get(bundle) ?? [];
      held.delete(bundle);
    } else {
      if (type === 'test:summary' && !data.success) process.exitCode = 1;
      // A bundle that crashes or times out has no summary; it fails under its own path.
      if (type === 'test:fail') yield* held.get(resolve(data.name))?.splice(0) ?? [];
      yield event;
    }
  }
}

// Texts with times are then the same on every computer. A test about time zones sets its own.
process.env.TZ = 'UTC';

const events = run({
  files: bundles.toSorted((one, other) => expectedDuration(other) - expectedDuration(one)),
  // A browser test keeps about one and a half cores busy.
  concurrency: Number(process.env.KESTRUNE_JOBS) || Math.max(2, Math.round(availableParallelism() * 0.75)),
  timeout: underWine ? 1_200_000 : 600_000,
  execArgv: ['--enable-source-maps', `--import=${loadFirst}`],
});
await pipeline(events, withoutOutputOfPassing, new spec(), process.stdout, { end: false });

// Written through a rename, because another run may be reading the file.
writeFileSync(`${durationsFile}.${process.pid}`, JSON.stringify(durations, null, 2));
renameSync(`${durationsFile}.${process.pid}`, durationsFile);
