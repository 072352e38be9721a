import type { CaptureCandidate, CaptureDescriptor } from '../capture/captures.ts';
import type { FileJobs, FileJobType } from './job-types.ts';
import type { FileProgress } from './worker-job.ts';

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

/** What a running job tells the host. */
export type Notice =
  | { readonly kind: 'created'; readonly candidates: readonly CaptureCandidate[] }
  | { readonly kind: 'captured'; readonly captures: readonly CaptureDescriptor[] }
  | { readonly kind: 'progress'; readonly report: ProgressReport };

/** The jobs of the worker file as the host asks for them. */
export type FileWorkerJobs = {
  readonly [Type in FileJobType]: {
    readonly payload: JobStart<Type>;
    readonly result: FileJobs[Type]['result'];
    readonly progress: Notice;
  };
};
