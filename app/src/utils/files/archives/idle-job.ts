import { randomUUID } from 'node:crypto';
import type { WorkerJob } from '../jobs/worker-job.ts';

/** A `WorkerJob` for tests that run a job without a worker: never canceled, and progress is dropped. */
export const idleJob = (): WorkerJob => ({
  signal: new AbortController().signal,
  captureId: randomUUID(),
  throwIfCancelled() {},
  announceCandidates() {},
  handOver() {},
  reportPercent() {},
  trackProgress: () => ({ add() {}, verify() {}, finish() {} }),
});
