/**
 * Builds what has changed and starts the application with the arguments given. With `--check-computer` first, checks
 * what the computer does with everything that the application needs of it.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { prepare } from './prepare.mjs';
import { provideFfmpeg } from './provide-ffmpeg.mjs';

const { runtime, programs } = await prepare();
await programs;
const { buildFolder, buildProject } = await import('./build.mjs');
if (process.platform === 'win32') provideFfmpeg(buildFolder);
await buildProject();

const isCheck = process.argv[2] === '--check-computer';
const program = join(buildFolder, isCheck ? 'check-computer.js' : 'main.js');
const host = spawn(runtime, [program, ...process.argv.slice(isCheck ? 3 : 2)], {
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  // Windows sends Ctrl+C to the host as well, and `kill` would end it before it has closed its databases.
  process.on(signal, () => process.platform === 'win32' || host.kill(signal));
}
host.on('close', (code) => {
  process.exitCode = code ?? 1;
});
