import { setTimeout as wait } from 'node:timers/promises';
import { SHARE_ENV, Worker } from 'node:worker_threads';
import { builtFile } from '../../build-folder.ts';

/** How long a worker may take to notice a cancel, and how long its thread may take to end. */
export const GRACE_MS = 5000;
const MAX_IDLE_WORKERS = 4;
const IDLE_LIFETIME_MS = 60_000;

/** Workers waiting for a job, with the timer that ends each. Starting one costs more than a small job. */
const idle = new Map<Worker, NodeJS.Timeout>();

/** Returns an idle worker or a new one. Hand it back with `keepWorker` or `terminateWorker`. */
export function takeWorker(): Worker {
  const worker = [...idle.keys()].at(-1) ?? startWorker();
  forget(worker);
  worker.ref();
  return worker;
}

/** Only for a worker whose job reported `done` and was never sent a cancel. */
export function keepWorker(worker: Worker): void {
  if (idle.size >= MAX_IDLE_WORKERS) return void terminateWorker(worker);
  worker.unref(); // An idle worker must not keep the process alive.
  idle.set(worker, setTimeout(terminateWorker, IDLE_LIFETIME_MS, worker).unref());
}

/** Returns false if the thread is stuck, for instance on a share that no longer responds. */
export function terminateWorker(worker: Worker): Promise<boolean> {
  forget(worker);
  return Promise.race([worker.terminate().then(() => true), wait(GRACE_MS, false, { ref: false })]);
}

function startWorker(): Worker {
  const worker = new Worker(builtFile('file-job-worker.js'), { argv: process.argv.slice(2), env: SHARE_ENV });
  // A running job has listeners of its own and reports these events as its failure.
  worker.on('error', () => forget(worker)).on('exit', () => forget(worker));
  return worker;
}

function forget(worker: Worker): void {
  clearTimeout(idle.get(worker));
  idle.delete(worker);
}
