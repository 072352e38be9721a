import { execFile } from 'node:child_process';
import { getWindowsSystemBinary } from '../utils/windows-system.ts';

export interface ProgramResult {
  readonly code: number;
  readonly output: string;
  readonly complaint: string;
}

export interface ProgramNeeds {
  /** Added to this process's own environment. */
  readonly environment?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
}

/** Runs a program to its end, whatever its exit code. Rejects when it can't start or is stopped from outside. */
export type RunProgram = (
  program: string,
  args: readonly string[],
  needs?: ProgramNeeds,
) => Promise<ProgramResult>;

export const runProgram: RunProgram = (program, args, { environment, signal } = {}) =>
  new Promise((resolve, reject) => {
    const options = {
      env: { ...process.env, ...environment },
      maxBuffer: Number.POSITIVE_INFINITY,
      windowsHide: true,
      ...(signal && { signal }),
    };
    const child = execFile(program, args, options, (error, output, complaint) => {
      if (!error) resolve({ code: 0, output, complaint });
      else if (typeof error.code === 'number') resolve({ code: error.code, output, complaint });
      else reject(error);
    });
    // PowerShell reads its input to the end before it runs a command.
    child.stdin?.end();
  });

/** Scripts are constants: what they work on travels in the environment, where nobody takes it for code. */
export const runPowerShell = (run: RunProgram, script: string, needs: ProgramNeeds): Promise<ProgramResult> =>
  run(getWindowsSystemBinary('powershell'), [...POWERSHELL_ARGS, script], needs);

export const POWERSHELL_ARGS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command'];
