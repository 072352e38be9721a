import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { basename } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { getWindowsSystemBinary } from '../../windows-system.ts';

export interface Command {
  readonly program: string;
  readonly args: readonly string[];
  readonly folder?: string;
  /** Added to this process's own environment. */
  readonly environment?: Readonly<Record<string, string>>;
  readonly input?: string;
  /** An open file that takes what the program writes. */
  readonly output?: number;
}

/** Resolves when the command has done its work. */
export type RunCommand = (command: Command) => Promise<void>;

const COMMAND_FAILED = 'FILE_JOB_COMMAND_FAILED';
const MOST_COMPLAINT = 65_536;
const MOST_DETAIL = 500;
const KILL_GRACE_MS = 1500;

/** Runs commands that make an archive. An abort stops the one that runs, and lets no other begin. */
export const commandRunner =
  (signal: AbortSignal): RunCommand =>
  async ({ program, args, folder, environment, input, output }) => {
    signal.throwIfAborted();
    const child = spawn(program, args, {
      cwd: folder,
      env: { ...process.env, ...environment },
      stdio: ['pipe', output ?? 'ignore', 'pipe'],
      windowsHide: true,
    });
    const stop = () => stopProcessTree(child);
    signal.addEventListener('abort', stop);
    let complaint = '';
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      complaint = (complaint + text).slice(-MOST_COMPLAINT);
    });
    child.stdin?.on('error', () => {}).end(input); // Whoever stops reading tells why when it ends.
    try {
      const [code] = await once(child, 'close').catch((cause) => {
        const message = `Archive creation failed. ${basename(program)} could not be started.`;
        throw new QelError(COMMAND_FAILED, message, { cause });
      });
      signal.throwIfAborted();
      if (code !== 0) throw explain(code, complaint);
    } finally {
      signal.removeEventListener('abort', stop);
    }
  };

function stopProcessTree(child: ChildProcess): void {
  const kill = () => child.kill('SIGKILL');
  if (process.platform !== 'win32') return void kill();
  const args = ['/PID', `${child.pid}`, '/T', '/F'];
  execFile(getWindowsSystemBinary('taskkill'), args, { windowsHide: true, timeout: KILL_GRACE_MS }, kill);
}

function explain(code: number | null, complaint: string): QelError {
  if (code === null) {
    return new QelError('FILE_JOB_KILLED', 'Archive creation was stopped before it finished.');
  }
  const isFull = /no space left/i.test(complaint);
  const detail = complaint.replace(/\s+/g, ' ').trim();
  const shown = detail.length > MOST_DETAIL ? `${detail.slice(0, MOST_DETAIL - 3)}...` : detail;
  return new QelError(isFull ? 'ENOSPC' : COMMAND_FAILED, `Archive creation failed. ${shown}`.trim());
}
