import { createWorkerPool } from '../../job-worker.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { FileWorkerJobs, JobStart, Notice } from './worker-messages.ts';

const pool = createWorkerPool<FileWorkerJobs>('file-job-worker.js', { maxIdle: 4, idleMs: 60_000 });

/**
 * Runs one job in a worker thread. The worker is reused only after a success; after a cancel, time-out or failure it is
 * ended. If the thread can't be ended, the error is marked `workerDrainIncomplete`.
 */
export const runWorker = <Type extends FileJobType>(
  start: JobStart<Type>,
  signal: AbortSignal,
  onProgress: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> =>
  pool.use(async (worker) => {
    const result = await worker.run(start.type, start, { signal, onProgress });
    signal.throwIfAborted(); // Nothing is published yet, so a late cancel still counts.
    return result;
  });
