import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { probeProcess, startTimeCommand } from '../../process-identity.ts';
import { getWindowsSystemBinary, POWERSHELL_ARGS, powerShellEnvironment } from '../../windows-system.ts';
import { thisOwner } from './owner-record.ts';
import type { StagingOwnerRecord } from './staging-types.ts';

/** `reused`: the owner has ended, and another process has its id now. */
export type OwnerState = 'alive' | 'dead' | 'reused' | 'indeterminate';
export type ProbeOwner = (
  owner: Pick<StagingOwnerRecord, 'pid' | 'processStartedAt'>,
) => OwnerState | Promise<OwnerState>;

/** Two start times this close belong to one process. */
const TOLERANCE_MS = 10_000;
const runFile = promisify(execFile);

/** Whether the process that began an operation still runs. */
export const probeOwner: ProbeOwner = async ({ pid, processStartedAt }) => {
  const state = probeProcess(pid);
  if (state !== 'alive') return state;
  // Only Windows stores the start time. Elsewhere it shifts when the clock is set, so it proves nothing.
  const isOwn = pid === thisOwner.pid;
  if (!isOwn && process.platform !== 'win32') return 'indeterminate';
  const startedAt = Date.parse(isOwn ? thisOwner.processStartedAt : await startOnWindows(pid));
  if (Number.isNaN(startedAt)) return 'indeterminate';
  return Math.abs(startedAt - Date.parse(processStartedAt)) < TOLERANCE_MS ? 'alive' : 'reused';
};

/** Asynchronous, unlike `processStartedAt` in `process-identity.ts`. Returns '' if the start time can't be read. */
async function startOnWindows(pid: number): Promise<string> {
  try {
    const { stdout } = await runFile(
      getWindowsSystemBinary('powershell'),
      [...POWERSHELL_ARGS, startTimeCommand(pid)],
      {
        env: { ...process.env, ...powerShellEnvironment() },
        timeout: 3000,
        maxBuffer: 4096,
        windowsHide: true,
      },
    );
    return stdout.trim();
  } catch {
    return '';
  }
}
