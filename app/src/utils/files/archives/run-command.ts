/*
 * Runs a program and turns its end into a resolved or rejected promise. `commandRunner` ties
 * commands to one abort signal, collects the end of their error output and waits until they close.
 * On an abort `stopProcessTree` kills the program; after any other failure `toCommandError` picks
 * an error code from the exit code and that output.
 */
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
  /** An open file descriptor for the program's standard output. */
  readonly output?: number;
}

/** Resolves when the command exits with 0. */
export type RunCommand = (command: Command) => Promise<void>;

const COMMAND_FAILED = 'FILE_JOB_COMMAND_FAILED';
const MAX_STDERR_LENGTH = 65_536;
const MAX_DETAIL_LENGTH = 500;
const KILL_GRACE_MS = 1500;

/** Runs archiving commands. An abort kills the running command and refuses further ones. */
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
    let stderr = '';
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      // Keeps only the end, so that a talkative program can't fill the memory.
      stderr = (stderr + text).slice(-MAX_STDERR_LENGTH);
    });
    child.stdin?.on('error', () => {}).end(input); // A broken pipe is reported by the program's exit code.
    try {
      // `close` comes after the output streams have ended, so `stderr` is complete. `once` rejects
      // if the program can't be started.
      const [code] = await once(child, 'close').catch((cause) => {
        const message = `Archive creation failed. ${basename(program)} could not be started.`;
        throw new QelError(COMMAND_FAILED, message, { cause });
      });
      // Checked before the exit code, so that a cancel rejects with the signal's reason and not as
      // a killed program.
      signal.throwIfAborted();
      if (code !== 0) throw toCommandError(code, stderr);
    } finally {
      signal.removeEventListener('abort', stop);
    }
  };

function stopProcessTree(child: ChildProcess): void {
  const kill = () => child.kill('SIGKILL');
  if (process.platform !== 'win32') return void kill();
  const args = ['/PID', `${child.pid}`, '/T', '/F'];
  // `kill` is the callback, so it runs once taskkill has ended, failed or timed out.
  execFile(getWindowsSystemBinary('taskkill'), args, { windowsHide: true, timeout: KILL_GRACE_MS }, kill);
}

function toCommandError(code: number | null, stderr: string): QelError {
  if (code === null) {
    return new QelError('FILE_JOB_KILLED', 'Archive creation was stopped before it finished.');
  }
  // Searches all the text kept, since the message may lie beyond the 500 characters shown.
  const isFull = /no space left/i.test(stderr);
  const detail = stderr.replace(/\s+/g, ' ').trim();
  const shown = detail.length > MAX_DETAIL_LENGTH ? `${detail.slice(0, MAX_DETAIL_LENGTH - 3)}...` : detail;
  return new QelError(isFull ? 'ENOSPC' : COMMAND_FAILED, `Archive creation failed. ${shown}`.trim());
}
