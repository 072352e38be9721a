import type { CaptureCandidate, CaptureDescriptor } from '../capture/captures.ts';
import type { FailureFlags } from '../failure-flags.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { FileProgress } from './worker-job.ts';

/** What the host sends: a job, and at most one cancel while it runs. */
export type HostMessage = JobStart | 'cancel';

export interface JobStart<Type extends FileJobType = FileJobType> {
  readonly type: Type;
  readonly payload: FileJobs[Type]['payload'];
  readonly captureId: string;
}

export interface ProgressReport extends FileProgress {
  /** Whole percent of the job. */
  readonly progress: number;
  readonly transferred?: number;
  readonly totalBytes?: number;
  /** While a copy is read back: how much of it. */
  readonly phase?: 'verifying';
  readonly verifiedBytes?: number;
}

/** What a worker tells its host. `done` or `error` comes once, and last. */
export type WorkerMessage<Type extends FileJobType = FileJobType> =
  | { readonly kind: 'created'; readonly candidates: readonly CaptureCandidate[] }
  | { readonly kind: 'captured'; readonly captures: readonly CaptureDescriptor[] }
  | { readonly kind: 'progress'; readonly report: ProgressReport }
  | { readonly kind: 'done'; readonly result: FileJobs[Type]['result'] }
  | { readonly kind: 'error'; readonly error: SentError };

/** An error as it crosses from one thread to the other. */
export interface SentError {
  readonly code: string;
  readonly message: string;
  readonly stack: string | undefined;
  readonly flags: FailureFlags;
}
