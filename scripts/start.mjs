/** Builds what has changed and starts the application with the arguments given. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { prepare } from './prepare.mjs';
import { provideFfmpeg } from './provide-ffmpeg.mjs';

const runtime = await prepare();
const { buildFolder, buildProject } = await import('./build.mjs');
if (process.platform === 'win32') provideFfmpeg(buildFolder);
await buildProject();

const host = spawn(runtime, [join(buildFolder, 'main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  // Windows sends Ctrl+C to the host as well, and `kill` would end it before it has closed its databases.
  process.on(signal, () => process.platform === 'win32' || host.kill(signal));
}
host.on('close', (code) => {
  process.exitCode = code ?? 1;
});
