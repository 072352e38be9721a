import type { CaptureCandidate, CaptureDescriptor } from '../capture/captures.ts';
import type { FileJobs, FileJobType } from './job-types.ts';

/** What a job knows of the worker that does it. */
export interface WorkerJob {
  /** Aborted by a cancel, for child processes and waits. */
  readonly signal: AbortSignal;
  /** Names the candidates of this job. */
  readonly captureId: string;
  /** Throws once the job is cancelled. Call it before each chunk: it also sees a cancel within a long loop. */
  throwIfCancelled(): void;
  /** Tells the host of new files before their first byte, so that the host can remove them whatever happens. */
  announceCandidates(candidates: readonly CaptureCandidate[]): void;
  /** Hands verified copies to the host, which publishes them once the whole job is done. */
  handOver(captures: readonly CaptureDescriptor[]): void;
  /** Whole percent, for work without a count of bytes. Each report also keeps the job's time limit from running out. */
  reportPercent(progress: number): void;
  trackProgress(totalBytes: number): ProgressTracker;
}

/** The file that a report is about. */
export interface FileProgress {
  readonly fileIndex?: number;
  readonly fileCount?: number;
  readonly currentPath?: string;
}

/** Reports a job by its bytes: each new percent at once, the same one at most every 200 ms. */
export interface ProgressTracker {
  add(bytes: number, file?: FileProgress): void;
  /** A readback moves no percent, but it takes as long as its copy. */
  verify(verifiedBytes: number, file?: FileProgress): void;
  finish(file?: FileProgress): void;
}

/** Does one kind of job. The host gets the answer, or the error thrown. */
export type JobWork<Type extends FileJobType> = (
  payload: FileJobs[Type]['payload'],
  job: WorkerJob,
) => Promise<FileJobs[Type]['result']>;
