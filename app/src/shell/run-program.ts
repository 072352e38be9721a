import { execFile } from 'node:child_process';
import { getWindowsSystemBinary, POWERSHELL_ARGS, powerShellEnvironment } from '../utils/windows-system.ts';

export interface ProgramResult {
  readonly code: number;
  readonly output: string;
  readonly complaint: string;
}

export interface ProgramOptions {
  /** Added to this process's own environment. */
  readonly environment?: Readonly<Record<string, string>>;
  /** What the program reads from its standard input. */
  readonly input?: string;
  readonly signal?: AbortSignal;
  /** A program that writes more is stopped. Unlimited by default. */
  readonly maxOutputBytes?: number;
  /** Windows would otherwise hide the program's first window. */
  readonly isWindowed?: true;
}

/** Runs a program and resolves with any exit code. Rejects if the program can't start or is killed. */
export type RunProgram = (
  program: string,
  args: readonly string[],
  needs?: ProgramOptions,
) => Promise<ProgramResult>;

export const runProgram: RunProgram = (
  program,
  args,
  { environment, input, signal, maxOutputBytes, isWindowed } = {},
) =>
  new Promise((resolve, reject) => {
    const options = {
      env: { ...process.env, ...environment },
      maxBuffer: maxOutputBytes ?? Number.POSITIVE_INFINITY,
      windowsHide: !isWindowed,
      ...(signal && { signal }),
    };
    const child = execFile(program, args, options, (error, output, complaint) => {
      if (!error) resolve({ code: 0, output, complaint });
      else if (typeof error.code === 'number') resolve({ code: error.code, output, complaint });
      else reject(error);
    });
    // PowerShell reads its input to the end before it runs a command.
    child.stdin?.on('error', () => {}); // A program that ends without reading is judged by its exit code.
    child.stdin?.end(input);
  });

/**
 * The script must be a constant. Pass data through the environment, where it can't be run as code, and secrets through
 * the input.
 */
export const runPowerShell = (
  run: RunProgram,
  script: string,
  needs: ProgramOptions,
): Promise<ProgramResult> =>
  run(getWindowsSystemBinary('powershell'), [...POWERSHELL_ARGS, script], {
    ...needs,
    environment: { ...needs.environment, ...powerShellEnvironment() },
  });
