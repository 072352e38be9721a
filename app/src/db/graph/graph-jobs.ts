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

/** The graph of a case that was asked for last. To write that of a large case takes long. */
let last:
  | { readonly stamp: string; readonly caseId: number; readonly graph: Promise<WrittenGraph> }
  | undefined;

/** Call it as soon as the user may soon ask for the graph of a large case. */
export function writeCaseGraph(source: GraphSource, caseId: number): Promise<WrittenGraph> {
  const { stamp } = source;
  if (last?.stamp === stamp && last.caseId === caseId) return last.graph;
  const graph = graphReader.run('writeCaseGraph', { ...source, caseId });
  const asked = { stamp, caseId, graph };
  last = asked;
  graph.catch(() => {
    if (last === asked) last = undefined; // The next request tries again.
  });
  return graph;
}

export function endGraphReader(): void {
  last = undefined;
  graphReader.end();
}
