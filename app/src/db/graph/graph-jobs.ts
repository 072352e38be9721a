import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';
import type { Connections } from './connections.ts';
import type { GraphScope } from './graph-repository.ts';

export interface GraphSource extends DatabaseFile {
  /** The database's change stamp. The worker keeps what connects the cases until it changes. */
  readonly stamp: string;
}

/** The lists of a `GraphData`, in the JSON of `ListStretch`es. */
export interface WrittenGraph {
  readonly nodes: readonly string[];
  readonly edges: readonly string[];
}

export interface GraphJobs {
  readonly findConnections: { readonly payload: GraphSource; readonly result: Connections };
  readonly writeCaseGraph: {
    readonly payload: GraphSource & { readonly caseId: number };
    readonly result: WrittenGraph;
  };
  readonly writeCrossCaseGraph: {
    readonly payload: GraphSource & { readonly scope: GraphScope };
    readonly result: WrittenGraph;
  };
}

/** Kept, since its first job takes several times as long as the next ones. */
let worker: JobWorker<GraphJobs> | undefined;

export function startGraphWorker(): JobWorker<GraphJobs> {
  if (!worker || worker.hasEnded()) worker = startJobWorker<GraphJobs>('graph-worker.js');
  return worker;
}

/** Ends the worker, and with it whatever it still holds of the database. */
export function endGraphWorker(): void {
  void worker?.close();
  worker = undefined;
}
