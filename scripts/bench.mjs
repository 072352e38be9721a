/**
 * Runs the benches, or those whose name contains one of the given words, one after the other. Words that begin with
 * `--` go to the benches: `npm run bench -- office --size=0.1`.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepare } from './prepare.mjs';

const { runtime, programs } = await prepare({ forTests: true });
await programs;
const { buildProject } = await import('./build.mjs');
const given = process.argv.slice(2);
const options = given.filter((word) => word.startsWith('--'));
const wanted = given.filter((word) => !options.includes(word));
for (const bundle of await buildProject('bench', wanted)) {
  const temporary = realpathSync(mkdtempSync(join(tmpdir(), 'kestrune-bench-')));
  const environment = { ...process.env, TMPDIR: temporary, TEMP: temporary, TMP: temporary };
  const { status, stderr } = spawnSync(runtime, ['--enable-source-maps', bundle, ...options], {
    stdio: ['ignore', 'ignore', 'pipe', process.stdout],
    maxBuffer: Number.POSITIVE_INFINITY,
    env: environment,
  });
  rmSync(temporary, { recursive: true, force: true, maxRetries: 3 });
  if (status === 0) continue;
  process.stderr.write(stderr);
  process.exitCode = 1;
}
