import { spawn } from 'node:child_process';
import { builtFile } from '../utils/build-folder.ts';

/** Restarts the application with the same arguments after this process has exited, however it exits. */
export function relaunchAtExit(): void {
  const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const waiting = spawn(process.execPath, [builtFile('relaunch-worker.js'), ...command], {
    detached: true,
    stdio: ['pipe', 'inherit', 'inherit'],
    windowsHide: true,
  });
  waiting.unref();
}
