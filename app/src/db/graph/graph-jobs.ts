import type { DatabaseFile } from '../backup/database-jobs.ts';
import { createDatabaseReader } from '../database-reader.ts';
import type { Connections } from './connections.ts';
import type { GraphScope } from './graph-repository.ts';

export interface GraphSource extends DatabaseFile {
  /** The database's change stamp. What the worker has found counts until it changes. */
  readonly stamp: string;
}

/** The lists of a `GraphData`, packed for `writtenList`. */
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

export const graphReader = createDatabaseReader<GraphJobs>('graph-worker.js');

/** Writes the graph of a large case before the user asks for it. */
export function prepareCaseGraph(job: GraphJobs['writeCaseGraph']['payload']): void {
  // If it fails, so will the user's own request, and say why.
  graphReader.run('writeCaseGraph', job).catch(() => {});
}
