/**
 * Runs the checks and every test, or without the checks the tests whose path contains one of the given words:
 *   ./test            ./test db/cases            ./test custody
 * With `--windows` first, runs the host's tests on Windows' Node.js under Wine, and without words also starts the
 * packaged application there:
 *   ./test --windows            ./test --windows db/cases
 */
import { spawn } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { prepare } from './prepare.mjs';
import { checkInstalledStart, prepareWindows, runsOnWindows } from './windows.mjs';

const { runtime, programs } = await prepare({ forTests: true });
const { buildProject } = await import('./build.mjs');
const { checkProject } = await import('./check.mjs');

const onWindows = process.argv[2] === '--windows';
const wanted = process.argv.slice(onWindows ? 3 : 2);
if (onWindows) await programs.then(prepareWindows);
const checking = wanted.length || (onWindows ? checkInstalledStart() : checkProject());
const built = await buildProject('tests', wanted);
const bundles = onWindows ? built.filter(runsOnWindows) : built;
if (!bundles.length) {
  console.error(`No test's path holds ${wanted.join(' or ')}.`);
  process.exit(1);
}

await programs;
// A folder without links in its path: the application refuses redirected folders.
const temporary = await realpath(await mkdtemp(join(tmpdir(), 'kestrune-')));
const environment = {
  ...process.env,
  KESTRUNE_TEST_RUN: onWindows ? 'C:\\windows\\temp' : temporary,
  // With the compile cache, only the first test and the first host compile the libraries.
  NODE_COMPILE_CACHE: join(temporary, 'compile-cache'),
};
const script = fileURLToPath(new URL('run-tests.mjs', import.meta.url));
const runner = spawn(runtime, [script, ...(onWindows ? ['--windows'] : []), ...bundles], {
  stdio: 'inherit',
  env: environment,
});
const code = await new Promise((resolve) => runner.on('close', resolve));
// A process that is still ending may write there, which is no failure of a test.
await rm(temporary, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
process.exitCode = (await checking) && code === 0 ? 0 : 1;
