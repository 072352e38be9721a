import { spawn } from 'node:child_process';
import { builtFile } from '../utils/build-folder.ts';

/** Starts the application again, as it was started, once this process has ended in whatever way. */
export function relaunchAtExit(): void {
  const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const waiting = spawn(process.execPath, [builtFile('relaunch-worker.js'), ...command], {
    detached: true,
    stdio: ['pipe', 'inherit', 'inherit'],
    windowsHide: true,
  });
  waiting.unref();
}
