import { type JobWorker, startJobWorker } from '../../job-worker.ts';
import { markFailure } from '../failure-flags.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { FileWorkerJobs, JobStart, Notice } from './worker-messages.ts';

const MAX_IDLE_WORKERS = 4;
const IDLE_LIFETIME_MS = 60_000;

type FileWorker = JobWorker<FileWorkerJobs>;

/** Workers waiting for a job, with the timer that ends each. Starting one costs more than a small job. */
const idle = new Map<FileWorker, NodeJS.Timeout>();

/**
 * Runs one job in a worker thread. The worker is reused only after a success; after a cancel, time-out or failure it is
 * ended. If the thread can't be ended, the error is marked `workerDrainIncomplete`.
 */
export async function runWorker<Type extends FileJobType>(
  start: JobStart<Type>,
  signal: AbortSignal,
  onProgress: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> {
  const worker = takeWorker();
  try {
    const result = await worker.run(start.type, start, { signal, onProgress });
    signal.throwIfAborted(); // Nothing is published yet, so a late cancel still counts.
    keepWorker(worker);
    return result;
  } catch (failure) {
    if (await worker.close()) throw failure;
    throw markFailure(failure, { cleanupIncomplete: true, workerDrainIncomplete: true });
  }
}

function takeWorker(): FileWorker {
  const worker = [...idle.keys()].findLast((one) => !one.hasEnded());
  if (!worker) return startJobWorker<FileWorkerJobs>('file-job-worker.js');
  clearTimeout(idle.get(worker));
  idle.delete(worker);
  return worker;
}

function keepWorker(worker: FileWorker): void {
  if (idle.size >= MAX_IDLE_WORKERS) return void worker.close();
  const end = () => {
    idle.delete(worker);
    void worker.close();
  };
  idle.set(worker, setTimeout(end, IDLE_LIFETIME_MS).unref());
}
