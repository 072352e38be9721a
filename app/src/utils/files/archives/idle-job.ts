import { randomUUID } from 'node:crypto';
import type { WorkerJob } from '../jobs/worker-job.ts';

/** For tests that do a job's work themselves: nobody cancels it or watches its progress. */
export const idleJob = (): WorkerJob => ({
  signal: new AbortController().signal,
  captureId: randomUUID(),
  throwIfCancelled() {},
  announceCandidates() {},
  handOver() {},
  reportPercent() {},
  trackProgress: () => ({ add() {}, verify() {}, finish() {} }),
});
