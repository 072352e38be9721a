import type { ChildProcess } from 'node:child_process';
import fs, { existsSync, utimesSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';

const CHANGES = [
  'fsyncSync',
  'linkSync',
  'mkdirSync',
  'renameSync',
  'rmdirSync',
  'rmSync',
  'unlinkSync',
] as const;

const ABORTED = 134;

/** Ends this process at once, as a power cut would. Windows has no signals, and a killed process ends like a failed one. */
export function die(): void {
  if (process.platform === 'win32') process.abort();
  process.kill(process.pid, 'SIGKILL');
}

/** Whether an ended process called `die`. */
export const hasDied = ({ exitCode, signalCode }: Pick<ChildProcess, 'exitCode' | 'signalCode'>): boolean =>
  signalCode === 'SIGKILL' || exitCode === ABORTED;

/** Lets the next start take over a killed process's lock. One without an owner record is respected for 30 seconds. */
export function backdateLock(dataDir: string): void {
  const lock = join(dataDir, '.qel-coordination/maintenance.lock');
  if (existsSync(lock)) utimesSync(lock, 0, 0);
}

/** Kills this process right before its n-th disk write, counted from now. */
export function killAtChange(moment: number): void {
  let changes = 0;
  for (const name of CHANGES) {
    const change = fs[name] as (...given: unknown[]) => unknown;
    const counted = (...given: unknown[]) => {
      if (++changes === moment) die();
      return change(...given);
    };
    Object.assign(fs, { [name]: counted });
  }
  syncBuiltinESMExports();
}

const AT_ONCE = 6;

/** Runs `work` for 1, 2, … until it returns false, always some of them at once. */
export async function forEachStep(work: (step: number) => Promise<boolean>): Promise<void> {
  let isOver = false;
  let last = 0;
  async function goOn(): Promise<void> {
    while (!isOver) {
      const isMore = await work(++last).catch((error) => {
        isOver = true;
        throw error;
      });
      isOver ||= !isMore;
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, goOn));
}
