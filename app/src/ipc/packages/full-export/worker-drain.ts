import { QelError } from '../../../shared/errors.ts';
import { flagsOf } from '../../../utils/files/index.ts';

const MAX_CAUSE_DEPTH = 8;

/** Whether a worker may still be running. Follows the causes, since a part wraps the failure of its job. */
export function drainIncomplete(error: unknown): boolean {
  let cause = error;
  for (let depth = 0; depth < MAX_CAUSE_DEPTH && cause instanceof Error; depth++) {
    if (flagsOf(cause).workerDrainIncomplete) return true;
    cause = cause.cause;
  }
  return false;
}

export interface DrainWatch {
  /** Passes the job's outcome on, and remembers an undrained worker: of jobs side by side, only one failure is thrown. */
  watch<Result>(job: Promise<Result>): Promise<Result>;
  /** The error to report in place of `error` if any worker may still be running, else null. */
  failureFor(error: unknown): Error | null;
}

export function createDrainWatch(): DrainWatch {
  let failure: Error | null = null;
  function failureFor(cause: unknown): Error | null {
    if (drainIncomplete(cause)) {
      failure ??= new QelError('FILE_JOB_DRAIN_INCOMPLETE', 'An export worker has not finished draining.', {
        cause,
        workerDrainIncomplete: true,
        cleanupIncomplete: true,
      });
    }
    return failure;
  }
  return {
    failureFor,
    watch: (job) =>
      job.catch((error) => {
        failureFor(error);
        throw error;
      }),
  };
}
