/**
 * Runs the checks and every test, or without the checks the tests whose path contains one of the given words:
 *   ./test            ./test db/cases            ./test custody
 */
import { spawn } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { prepare } from './prepare.mjs';

const runtime = await prepare({ forTests: true });
const { buildProject } = await import('./build.mjs');
const { checkProject } = await import('./check.mjs');

const wanted = process.argv.slice(2);
const [checked, bundles] = await Promise.all([
  wanted.length || checkProject(),
  buildProject('tests', wanted),
]);
if (!bundles.length) {
  console.error(`No test's path holds ${wanted.join(' or ')}.`);
  process.exit(1);
}

// A folder without links in its path: the application refuses redirected folders.
const temporary = await realpath(await mkdtemp(join(tmpdir(), 'kestrune-')));
const environment = {
  ...process.env,
  KESTRUNE_TEST_RUN: temporary,
  // With the compile cache, only the first test and the first host compile the libraries.
  NODE_COMPILE_CACHE: join(temporary, 'compile-cache'),
};
const script = fileURLToPath(new URL('run-tests.mjs', import.meta.url));
const runner = spawn(runtime, [script, ...bundles], { stdio: 'inherit', env: environment });
const code = await new Promise((resolve) => runner.on('close', resolve));
await rm(temporary, { recursive: true, force: true, maxRetries: 3 });
process.exitCode = checked && code === 0 ? 0 : 1;
