import { AsyncResource } from 'node:async_hooks';
import type { Worker } from 'node:worker_threads';
import { QelError } from '../../../shared/errors.ts';
import { markFailure } from '../failure-flags.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { HostMessage, JobStart, SentError, WorkerMessage } from './worker-messages.ts';
import { GRACE_MS, keepWorker, takeWorker, terminateWorker } from './worker-pool.ts';

type Notice = Exclude<WorkerMessage, { readonly kind: 'done' | 'error' }>;

/**
 * Runs one job in a worker thread. The worker is reused only after a success; after a cancel, time-out or failure it is
 * terminated. If the thread can't be ended, the error is marked `workerDrainIncomplete`.
 */
export async function runWorker<Type extends FileJobType>(
  start: JobStart<Type>,
  signal: AbortSignal,
  onNotice: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> {
  const worker = takeWorker();
  const [work] = await Promise.allSettled([runJobOn(worker, start, signal, onNotice)]);
  // A cancel that crossed the worker's `done` may still be on its way there.
  if (work.status === 'fulfilled' && !signal.aborted) {
    keepWorker(worker);
    return work.value;
  }
  const failure = work.status === 'rejected' ? work.reason : signal.reason;
  if (await terminateWorker(worker)) throw failure;
  throw markFailure(failure, { cleanupIncomplete: true, workerDrainIncomplete: true });
}

async function runJobOn<Type extends FileJobType>(
  worker: Worker,
  start: JobStart<Type>,
  signal: AbortSignal,
  onNotice: (notice: Notice) => void,
): Promise<FileJobs[Type]['result']> {
  let resolve: (result: FileJobs[Type]['result']) => void;
  let reject: (error: unknown) => void;
  let grace: NodeJS.Timeout | undefined;
  const send = (message: HostMessage) => worker.postMessage(message);
  const onError = (error: Error) => reject(error);
  const onExit = (code: number) =>
    reject(new QelError('FILE_JOB_EXIT', `File job ${start.type} exited before completing (code ${code}).`));
  const onAbort = () => {
    send('cancel');
    grace = setTimeout(() => reject(signal.reason), GRACE_MS);
  };
  // Unbound, the listener would run under the authority of the request that first started this worker.
  const onMessage = AsyncResource.bind((message: WorkerMessage<Type>) => {
    if (message.kind === 'done') return resolve(message.result);
    if (message.kind === 'error') return reject(toError(message.error, start.type));
    try {
      onNotice(message);
    } catch (error) {
      reject(error);
    }
  });

  worker.on('message', onMessage).on('error', onError).on('exit', onExit);
  signal.addEventListener('abort', onAbort);
  try {
    return await new Promise((...settle) => {
      [resolve, reject] = settle;
      send(start);
    });
  } finally {
    clearTimeout(grace);
    signal.removeEventListener('abort', onAbort);
    worker.off('message', onMessage).off('error', onError).off('exit', onExit);
  }
}

function toError({ code, message, stack, flags }: SentError, type: FileJobType): Error {
  const error = new QelError(code || 'FILE_JOB_FAILED', message || `File job failed: ${type}`, { ...flags });
  if (stack) error.stack = stack;
  return error;
}
