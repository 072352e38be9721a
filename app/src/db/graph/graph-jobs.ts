import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';
import type { Connections } from './connections.ts';

export interface ConnectionJobs {
  readonly findConnections: { readonly payload: DatabaseFile; readonly result: Connections };
}

/** Kept, since its first job takes several times as long as the next ones. */
let worker: JobWorker<ConnectionJobs> | undefined;

export function findConnectionsInWorker(file: DatabaseFile): Promise<Connections> {
  if (!worker || worker.hasEnded()) worker = startJobWorker<ConnectionJobs>('connection-worker.js');
  return worker.run('findConnections', file);
}

/** Ends the worker, and with it whatever it still holds of the database. */
export function endConnectionWorker(): void {
  void worker?.close();
  worker = undefined;
}
