/** Runs one job in a worker thread of its own. Both ends of the conversation are here. */
import { parentPort, Worker, workerData } from 'node:worker_threads';
import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import { builtFile } from './build-folder.ts';

/** The payload and result of each kind of job that a worker file can do. */
export type JobTable<Table> = {
  readonly [Type in keyof Table]: { readonly payload: object; readonly result: unknown };
};

/** An error as it crosses between threads. A cloned error would lose its code. */
interface SentError {
  readonly message: string;
  readonly stack: string | undefined;
  readonly code: string;
  /** The error's own fields, without any that can't be written as JSON. */
  readonly fields: Readonly<Record<string, unknown>>;
  readonly cause: SentError | undefined;
}

/** The worker's only message. It counts only if the worker then exits with code 0. */
type JobMessage =
  { readonly kind: 'done'; readonly result: unknown } | { readonly kind: 'error'; readonly error: SentError };

/**
 * For a worker file and the table of its jobs: returns the function that runs one. It returns the job's result, or throws
 * the job's error with its code and causes.
 */
export const jobRunner =
  <Table extends JobTable<Table>>(fileName: `${string}-worker.js`) =>
  <Type extends keyof Table & string>(
    type: Type,
    payload: Table[Type]['payload'],
  ): Promise<Table[Type]['result']> => {
    const worker = new Worker(builtFile(fileName), {
      workerData: { type, payload },
      argv: process.argv.slice(2),
    });
    return new Promise((resolve, reject) => {
      let last: JobMessage | undefined;
      worker.on('message', (message) => {
        last = message;
      });
      worker.on('error', reject);
      worker.on('exit', (code) => {
        if (last?.kind === 'error') reject(toError(last.error));
        else if (last && code === 0) resolve(last.result as Table[Type]['result']);
        else reject(new Error(`The job ${type} ended ${code ? `with code ${code}` : 'without a result'}.`));
      });
    });
  };

/** The whole body of a worker file: does the job that the worker was started for, and reports how it ended. */
export async function doJobOfWorker<Table extends JobTable<Table>>(
  kinds: {
    readonly [Type in keyof Table]: (
      payload: Table[Type]['payload'],
    ) => Table[Type]['result'] | Promise<Table[Type]['result']>;
  },
): Promise<void> {
  const { type, payload } = workerData as { type: keyof Table; payload: Table[keyof Table]['payload'] };
  let outcome: JobMessage;
  try {
    outcome = { kind: 'done', result: await kinds[type](payload) };
  } catch (error) {
    outcome = { kind: 'error', error: toSent(error) };
  }
  parentPort?.postMessage(outcome);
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
