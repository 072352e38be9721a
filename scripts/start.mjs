/** Builds what has changed and starts the application with the arguments given. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { prepare } from './prepare.mjs';

const runtime = await prepare();
const { buildFolder, buildProject } = await import('./build.mjs');
await buildProject();

const host = spawn(runtime, [join(buildFolder, 'main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
host.on('close', (code) => {
  process.exitCode = code ?? 1;
});
