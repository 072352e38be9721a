/** For work that several processes want done and that two at once would spoil. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Longer than a process takes from finding the place free to putting its name there. */
const PAUSE_MILLISECONDS = 100;

/**
 * Does the work unless another process does: then waits until it is done, or until that process has ended. The file
 * names the process at work; the work gets a function that names another one there.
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
