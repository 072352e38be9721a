import type { CaptureCandidate, CaptureDescriptor } from '../capture/captures.ts';
import type { FileJobs, FileJobType } from './job-types.ts';

/** What the worker gives a running job. */
export interface WorkerJob {
  /** Names the candidates of this job. */
  readonly captureId: string;
  /** Throws once the job is cancelled. Call it before each chunk: it also sees a cancel within a long loop. */
  throwIfCancelled(): void;
  /** Tells the host of new files before their first byte, so that the host can remove them whatever happens. */
  announceCandidates(candidates: readonly CaptureCandidate[]): void;
  /** Hands verified copies to the host, which publishes them once the whole job is done. */
  handOver(captures: readonly CaptureDescriptor[]): void;
  trackProgress(totalBytes: number): ProgressTracker;
}

/** The file that a report is about, or what has become of the files so far. */
export interface FileProgress {
  readonly fileIndex?: number;
  readonly fileCount?: number;
  readonly currentPath?: string;
  /** How many files have failed, of a job that goes on to find them all. */
  readonly failedCount?: number;
}

/** Reports progress by bytes: a new percent immediately, the same percent at most every 200 ms. */
export interface ProgressTracker {
  add(bytes: number, file?: FileProgress): void;
  /** Reports a readback. The percent doesn't change, but the report restarts the time limit. */
  verify(verifiedBytes: number, file?: FileProgress): void;
  finish(file?: FileProgress): void;
}

/** Implements one kind of job. Its result or error is sent to the host. */
export type JobWork<Type extends FileJobType> = (
  payload: FileJobs[Type]['payload'],
  job: WorkerJob,
) => Promise<FileJobs[Type]['result']>;
