/**
 * Runs jobs in worker threads, with progress and cancel. `jobRunner` starts a worker for each job; `startJobWorker` keeps
 * one that does many jobs and remembers what it has read or opened. `answerJobs` is the worker's side.
 */
import { AsyncResource } from 'node:async_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { parentPort, receiveMessageOnPort, SHARE_ENV, Worker } from 'node:worker_threads';
import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import { builtFile } from './build-folder.ts';
import { abortReason, canceled } from './files/cancellation.ts';
import { flagsOf, markFailure } from './files/failure-flags.ts';

/** How long a job may take to stop and clean up after a cancel, and how long its thread may take to end. */
const GRACE_MS = 5000;

/** The payload and result of each kind of job that a worker file can do, and what a running job reports, if anything. */
export type JobTable<Table> = {
  readonly [Type in keyof Table]: {
    readonly payload: object;
    readonly result: unknown;
    readonly progress?: unknown;
  };
};

type ProgressOf<Job> = Job extends { readonly progress: infer Progress } ? Progress : never;

export interface JobOptions<Progress> {
  /** Cancels the job: it rejects with the signal's reason, unless its work was already done. */
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: ((progress: Progress) => void) | undefined;
}

/** Returns the job's result, or throws the job's error with its code and causes. */
type RunJob<Table extends JobTable<Table>> = <Type extends keyof Table & string>(
  type: Type,
  payload: Table[Type]['payload'],
  options?: JobOptions<ProgressOf<Table[Type]>>,
) => Promise<Table[Type]['result']>;

export interface JobWorker<Table extends JobTable<Table>> {
  /** Jobs run one after another. One that fails or is cancelled doesn't end the worker; one that doesn't stop does. */
  readonly run: RunJob<Table>;
  hasEnded(): boolean;
  /**
   * Cancels all jobs and ends the thread, which closes its files and databases. Returns false if the thread is stuck, for
   * instance on a share that no longer responds.
   */
  close(): Promise<boolean>;
}

/** What the worker gives a running job. */
export interface RunningJob<Progress = never> {
  /**
   * Throws once the job is cancelled. Call it before each chunk: it also sees a cancel within a long loop. Clean up as
   * after any failure; the thread is ended after five seconds.
   */
  throwIfCancelled(): void;
  /** Long loops report through `createProgressTracker`: each new percent, and the same one at most every 200 ms. */
  report(progress: Progress): void;
  /** Moves these buffers to the host with the result, instead of copying them. */
  transfer(...buffers: readonly ArrayBuffer[]): void;
}

type HostMessage = { readonly type: string; readonly payload: object } | 'cancel';

type Answer =
  { readonly kind: 'done'; readonly result: unknown } | { readonly kind: 'error'; readonly error: SentError };

/** Each job ends with exactly one answer. */
type WorkerMessage = { readonly kind: 'progress'; readonly progress: unknown } | Answer;

/** An error as it crosses between threads. A cloned error would lose its code. */
interface SentError {
  readonly message: string;
  readonly stack: string | undefined;
  readonly code: string;
  /** The error's own fields, without any that can't be written as JSON. */
  readonly fields: Readonly<Record<string, unknown>>;
  readonly cause: SentError | undefined;
}

/** For a worker file and the table of its jobs: returns the function that runs one in a worker of its own. */
export const jobRunner =
  <Table extends JobTable<Table>>(fileName: `${string}-worker.js`): RunJob<Table> =>
  async (type, payload, options) => {
    const worker = startJobWorker<Table>(fileName);
    try {
      return await worker.run(type, payload, options);
    } finally {
      await worker.close();
    }
  };

/** Starts a worker for many jobs. It keeps the process alive only while it works. */
export function startJobWorker<Table extends JobTable<Table>>(
  fileName: `${string}-worker.js`,
): JobWorker<Table> {
  const worker = new Worker(builtFile(fileName), { argv: process.argv.slice(2), env: SHARE_ENV });
  const closing = new AbortController();
  let previous: Promise<unknown> = Promise.resolve();
  let ending: Promise<boolean> | undefined;
  let crash: unknown;
  worker.unref();
  worker.on('error', (error) => {
    crash = error;
  });

  const hasEnded = () => worker.threadId === -1;
  function endThread(): Promise<boolean> {
    ending ??= Promise.race([worker.terminate().then(() => true), wait(GRACE_MS, false, { ref: false })]);
    return ending;
  }

  async function ask(
    type: string,
    payload: object,
    signal: AbortSignal,
    onProgress: ((progress: never) => void) | undefined,
  ): Promise<unknown> {
    const reason = () => abortReason(signal, 'The job was canceled.');
    const exited = (code = 1) =>
      crash ?? new QelError('FILE_JOB_EXIT', `File job ${type} exited before completing (code ${code}).`);
    if (signal.aborted) throw reason();
    if (hasEnded()) throw exited();

    const { promise: answered, resolve, reject } = Promise.withResolvers<Answer>();
    let grace: NodeJS.Timeout | undefined;
    // Unbound, the listener would run under the authority of the request that first started this worker.
    const onMessage = AsyncResource.bind((message: WorkerMessage) => {
      if (message.kind !== 'progress') return resolve(message);
      try {
        onProgress?.(message.progress as never);
      } catch (error) {
        reject(error);
      }
    });
    const onExit = (code: number) => reject(exited(code));
    const onAbort = () => {
      worker.postMessage('cancel');
      grace = setTimeout(() => reject(reason()), GRACE_MS);
    };
    worker.on('message', onMessage).on('exit', onExit).ref();
    signal.addEventListener('abort', onAbort);
    try {
      worker.postMessage({ type, payload } satisfies HostMessage);
      const answer = await answered.catch(async (failure) => {
        if (await endThread()) throw failure;
        throw markFailure(failure, { cleanupIncomplete: true, workerDrainIncomplete: true });
      });
      if (answer.kind === 'done') return answer.result;
      throw toError(answer.error);
    } catch (error) {
      // The worker knows that it was cancelled, but not why.
      throw signal.aborted ? markFailure(reason(), flagsOf(error)) : error;
    } finally {
      clearTimeout(grace);
      signal.removeEventListener('abort', onAbort);
      worker.off('message', onMessage).off('exit', onExit).unref();
    }
  }

  return {
    run(type, payload, { signal, onProgress } = {}) {
      const either = signal ? AbortSignal.any([signal, closing.signal]) : closing.signal;
      const job = previous.then(() => ask(type, payload, either, onProgress));
      const forget = () => {}; // A result may be large.
      previous = job.then(forget, forget);
      return job;
    },
    hasEnded,
    async close() {
      closing.abort(canceled('The worker was closed.'));
      await previous;
      return endThread();
    },
  };
}

/** The whole body of a worker file: does the jobs that the host asks for. */
export function answerJobs<Table extends JobTable<Table>>(
  kinds: {
    readonly [Type in keyof Table]: (
      payload: Table[Type]['payload'],
      job: RunningJob<ProgressOf<Table[Type]>>,
    ) => Table[Type]['result'] | Promise<Table[Type]['result']>;
  },
): void {
  if (!parentPort) throw new Error('A job needs the host that has asked for it.');
  const host = parentPort;
  const send = (message: WorkerMessage, buffers?: readonly ArrayBuffer[]) =>
    host.postMessage(message, buffers);
  let isCancelled = false;

  host.on('message', async (message: HostMessage) => {
    isCancelled = message === 'cancel';
    if (message === 'cancel') return;
    const moved: ArrayBuffer[] = [];
    const job: RunningJob<unknown> = {
      throwIfCancelled() {
        // A long synchronous loop never reaches the listener. During a job the only message is a cancel.
        isCancelled ||= receiveMessageOnPort(host) !== undefined;
        if (isCancelled) throw canceled('The job was canceled.');
      },
      report: (progress) => send({ kind: 'progress', progress }),
      transfer: (...buffers) => moved.push(...buffers),
    };
    try {
      const work = kinds[message.type as keyof Table];
      send({ kind: 'done', result: await work(message.payload, job) }, moved);
    } catch (error) {
      send({ kind: 'error', error: toSent(error) });
    }
  });
}

const toSent = (error: unknown): SentError => ({
  message: messageOf(error),
  stack: error instanceof Error ? error.stack : undefined,
  code: codeOf(error),
  fields: plainFieldsOf(error),
  cause: error instanceof Error && error.cause !== undefined ? toSent(error.cause) : undefined,
});

function plainFieldsOf(error: unknown): SentError['fields'] {
  try {
    return JSON.parse(JSON.stringify({ ...(error as object) }));
  } catch {
    return {};
  }
}

function toError({ message, stack, code, fields, cause }: SentError): Error {
  const options = cause && { cause: toError(cause) };
  const error = code ? new QelError(code, message, options) : new Error(message, options);
  return Object.assign(error, fields, stack && { stack });
}
