import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { QelError } from '../../../shared/errors.ts';
import { builtFile } from '../../build-folder.ts';
import { markFailure } from '../failure-flags.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { JobStart, SentError, WorkerMessage } from './worker-messages.ts';

/** How long a worker may take to notice a cancel, and how long its thread to end. */
const GRACE_MS = 5000;

type Notice = Exclude<WorkerMessage, { readonly kind: 'done' | 'error' }>;

/**
 * Has one job done by a thread of its own, and ends that thread in every case. A failure after which the thread may
 * still be at work, on a share that no longer answers, says `workerDrainIncomplete`.
 */
export async function runWorker<Type extends FileJobType>(
  start: JobStart<Type>,
  signal: AbortSignal,
  onNotice: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> {
  const worker = new Worker(builtFile('file-job-worker.js'), {
    workerData: start,
    argv: process.argv.slice(2),
  });
  const [work] = await Promise.allSettled([answerOf(worker, start.type, signal, onNotice)]);
  const failure = work.status === 'rejected' ? work.reason : null;
  const hasEnded = await Promise.race([
    worker.terminate().then(() => true),
    wait(GRACE_MS, false, { ref: false }),
  ]);
  if (!hasEnded) {
    const stuck = failure ?? new QelError('FILE_JOB_EXIT', `File job ${start.type} could not be ended.`);
    throw markFailure(stuck, { cleanupIncomplete: true, workerDrainIncomplete: true });
  }
  if (work.status === 'rejected') throw failure;
  return work.value;
}

function answerOf<Type extends FileJobType>(
  worker: Worker,
  type: Type,
  signal: AbortSignal,
  onNotice: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> {
  const settled = new AbortController();
  return new Promise<FileJobs[Type]['result']>((resolve, reject) => {
    function cancel(): void {
      worker.postMessage('cancel');
      const grace = setTimeout(() => reject(signal.reason), GRACE_MS);
      settled.signal.addEventListener('abort', () => clearTimeout(grace));
    }
    signal.addEventListener('abort', cancel, { signal: settled.signal });
    worker.on('error', reject);
    worker.on('exit', (code) =>
      reject(new QelError('FILE_JOB_EXIT', `File job ${type} exited before completing (code ${code}).`)),
    );
    worker.on('message', (message: WorkerMessage<Type>) => {
      if (settled.signal.aborted) return;
      if (message.kind === 'done') return resolve(message.result);
      if (message.kind === 'error') return reject(received(message.error, type));
      try {
        onNotice(message);
      } catch (error) {
        reject(error);
      }
    });
  }).finally(() => settled.abort());
}

function received({ code, message, stack, flags }: SentError, type: FileJobType): Error {
  const error = new QelError(code || 'FILE_JOB_FAILED', message || `File job failed: ${type}`, { ...flags });
  if (stack) error.stack = stack;
  return error;
}
