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
  /** Set during a readback, with the bytes read so far. */
  readonly phase?: 'verifying';
  readonly verifiedBytes?: number;
}

/** What a worker sends. Each job ends with exactly one `done` or `error`. */
export type WorkerMessage<Type extends FileJobType = FileJobType> =
  | { readonly kind: 'created'; readonly candidates: readonly CaptureCandidate[] }
  | { readonly kind: 'captured'; readonly captures: readonly CaptureDescriptor[] }
  | { readonly kind: 'progress'; readonly report: ProgressReport }
  | { readonly kind: 'done'; readonly result: FileJobs[Type]['result'] }
  | { readonly kind: 'error'; readonly error: SentError };

/** An error in a form that can be posted between threads. */
export interface SentError {
  readonly code: string;
  readonly message: string;
  readonly stack: string | undefined;
  readonly flags: FailureFlags;
}
