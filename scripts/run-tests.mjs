/**
 * Runs test bundles side by side, longest first, and ends with Node's summary. `test.mjs` starts it on our runtime:
 *   node scripts/run-tests.mjs BUNDLE...
 * `node --test` can't do this: it sorts the files by name.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const bundles = process.argv.slice(2);
const durationsFile = join(dirname(bundles[0]), 'test-durations.json');
/** Milliseconds by bundle name, from earlier runs. */
const durations = existsSync(durationsFile) ? JSON.parse(readFileSync(durationsFile, 'utf8')) : {};

/** A bundle that has never run counts as long if it comes from `tests/`, and as middling otherwise. */
const expectedDuration = (bundle) =>
  durations[basename(bundle)] ?? (basename(bundle).startsWith('tests-') ? 20_000 : 10_000);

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
      if (!data.success) yield* held.get(data.file) ?? [];
      held.delete(data.file);
    } else {
      if (type === 'test:summary' && !data.success) process.exitCode = 1;
      // A bundle that crashes or times out has no summary; it fails under its own path.
      if (type === 'test:fail') yield* held.get(resolve(data.name))?.splice(0) ?? [];
      yield event;
    }
  }
}

const events = run({
  files: bundles.toSorted((one, other) => expectedDuration(other) - expectedDuration(one)),
  // A browser test keeps about one and a half cores busy.
  concurrency: Math.max(2, Math.round(availableParallelism() * 0.75)),
  timeout: 600_000,
  execArgv: ['--enable-source-maps', `--import=${import.meta.resolve('./test-folders.mjs')}`],
});
await pipeline(events, withoutOutputOfPassing, new spec(), process.stdout, { end: false });

// Written through a rename, because another run may be reading the file.
writeFileSync(`${durationsFile}.${process.pid}`, JSON.stringify(durations, null, 2));
renameSync(`${durationsFile}.${process.pid}`, durationsFile);
