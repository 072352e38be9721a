import { jobRunner } from '../../utils/job-worker.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';
import type { Connections } from './connections.ts';

export interface ConnectionJobs {
  readonly findConnections: { readonly payload: DatabaseFile; readonly result: Connections };
}

/** A worker of its own, because someone waits for it, and a small one starts sooner. */
export const runConnectionJob = jobRunner<ConnectionJobs>('connection-worker.js');
