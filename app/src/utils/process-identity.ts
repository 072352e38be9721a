import { execFile, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { codeOf } from '../shared/errors.ts';
import { getWindowsSystemBinary, POWERSHELL_ARGS, powerShellEnvironment } from './windows-system.ts';

/** `indeterminate` must be treated as alive. */
export type ProcessState = 'alive' | 'dead' | 'indeterminate';

/** Ids come from records on disk; 0 and negative ones would ask about a whole group of processes. */
const isProcessId = (pid: number): boolean => Number.isSafeInteger(pid) && pid > 0;

/** Whether a process is still running. Its id may have gone to another one: compare `processStartedAt` too. */
export function probeProcess(pid: number): ProcessState {
  if (!isProcessId(pid)) return 'indeterminate';
  try {
    process.kill(pid, 0);
    return 'alive';
  } catch (error) {
    return codeOf(error) === 'ESRCH' ? 'dead' : 'indeterminate';
  }
}

/** When a process started, in ISO 8601, or null if the system doesn't tell. Blocks up to 3 s on Windows. */
export function processStartedAt(
  pid: number,
  platform: NodeJS.Platform = process.platform,
  askPowerShell: (command: string) => string = runPowerShell,
): string | null {
  if (!isProcessId(pid)) return null;
  try {
    if (platform === 'linux') return startOnLinux(pid);
    if (platform !== 'win32') return null;
    return new Date(askPowerShell(startTimeCommand(pid)).trim()).toISOString();
  } catch {
    return null;
  }
}

/** Asks Windows' own list, since `Get-Process` tells the start times of the user's own processes only. */
export const startTimeCommand = (pid: number): string =>
  `(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CreationDate.ToUniversalTime().ToString('o')`;

/** As `processStartedAt`, but doesn't block. */
export async function findProcessStart(pid: number): Promise<string | null> {
  if (process.platform !== 'win32') return processStartedAt(pid);
  const { program, options } = powerShell();
  const answer = await promisify(execFile)(
    program,
    [...POWERSHELL_ARGS, startTimeCommand(pid)],
    options,
  ).catch(() => null);
  return processStartedAt(pid, 'win32', () => answer?.stdout ?? '');
}

const powerShell = () => ({
  program: getWindowsSystemBinary('powershell'),
  options: {
    env: { ...process.env, ...powerShellEnvironment() },
    encoding: 'utf8',
    timeout: 3000,
    windowsHide: true,
  } as const,
});

function runPowerShell(command: string): string {
  const { program, options } = powerShell();
  const { status, stdout } = spawnSync(program, [...POWERSHELL_ARGS, command], options);
  return status === 0 ? stdout : '';
}

const CLOCK_TICKS_PER_SECOND = 100;

function startOnLinux(pid: number): string {
  const bootSeconds = Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'utf8'))?.[1]);
  const state = readFileSync(`/proc/${pid}/stat`, 'utf8');
  // The program's name stands in brackets and may hold brackets and blanks of its own.
  const ticks = Number(state.slice(state.lastIndexOf(')') + 2).split(' ')[19]);
  return new Date((bootSeconds + ticks / CLOCK_TICKS_PER_SECOND) * 1000).toISOString();
}
