/** Checks types, lint, format and import floors in parallel. Prints the problems and exits with 1 if there are any. */
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { findBrokenFloors } from './floors.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
/**
 * The keys become the headings of the printed problems. Each value is a script below
 * `node_modules`, followed by its arguments.
 */
const CHECKS = {
  'types of the host': ['typescript/bin/tsc', '-p', 'tsconfig.host.json'],
  'types of the page': ['typescript/bin/tsc', '-p', 'tsconfig.page.json'],
  'types of the tests': ['typescript/bin/tsc', '-p', 'tsconfig.test.json'],
  'lint and format': ['@biomejs/biome/bin/biome', 'ci', '--colors=off', '--error-on-warnings'],
};

function run([script, ...args]) {
  // A failed check resolves as well, with `passed: false`, so `Promise.all` waits for the other
  // checks and all problems appear in one run.
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [`node_modules/${script}`, ...args], { cwd: root });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text));
    // `close` comes after both streams have ended, so `output` is complete. A child killed by a
    // signal has the code `null` and counts as failed.
    child.on('close', (code) => resolve({ passed: code === 0, output }));
  });
}

/** Returns whether every check passed. */
export async function checkProject() {
  const results = await Promise.all([
    findBrokenFloors().then((broken) => ({
      name: 'import floors',
      passed: !broken.length,
      output: broken.join('\n'),
    })),
    ...Object.entries(CHECKS).map(async ([name, command]) => ({ name, ...(await run(command)) })),
  ]);
  for (const { name, passed, output } of results) if (!passed) console.error(`\n== ${name}\n${output}`);
  const passed = results.every((result) => result.passed);
  if (passed) console.log('Types, lint, format and import floors are in order.');
  return passed;
}

// Runs the checks only when started as a script; an import just gets `checkProject`. Setting
// `exitCode` lets pending output finish, which `process.exit` might cut off.
if (process.argv[1] === fileURLToPath(import.meta.url)) process.exitCode = (await checkProject()) ? 0 : 1;
