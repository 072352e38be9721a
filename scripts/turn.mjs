/** A lock file for work that several processes need, and that only one may do at a time. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Longer than a process takes between finding the lock free and writing its id there. */
const PAUSE_MILLISECONDS = 100;

/**
 * Does the work, or waits until the process that holds the lock has done it or has exited. The lock file contains
 * the holder's id; the work receives a function that hands the lock to another process.
 */
export async function doInTurn(file, isDone, work) {
  const holdFor = (pid) => writeFileSync(file, String(pid));
  mkdirSync(dirname(file), { recursive: true });
  for (let told = 0; !isDone(); await sleep(PAUSE_MILLISECONDS)) {
    const holder = existsSync(file) ? Number(readFileSync(file, 'utf8')) : 0;
    if (holder === process.pid) {
      try {
        return await work(holdFor);
      } finally {
        rmSync(file, { force: true });
      }
    }
    if (!isRunning(holder)) holdFor(process.pid);
    else if (told !== holder) console.error(`Waiting for process ${holder}, which does the same already.`);
    told = holder;
  }
}

function isRunning(pid) {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}
