import { randomUUID } from 'node:crypto';
import type { WorkerJob } from '../jobs/worker-job.ts';

/** A `WorkerJob` for tests that run a job without a worker: never canceled, and progress is dropped. */
export const idleJob = (): WorkerJob => ({
  captureId: randomUUID(),
  throwIfCancelled() {},
  announceCandidates() {},
  handOver() {},
  trackProgress: () => ({ add() {}, verify() {}, finish() {} }),
});
