import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GraphData } from '../../shared/graph/graph-data.ts';
import { writeList } from '../../shared/packed-rows.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import { type Connections, findConnections } from './connections.ts';
import type { GraphJobs, GraphSource, WrittenGraph } from './graph-jobs.ts';
import { createGraphRepository, type GraphRepository } from './graph-repository.ts';

let known: { readonly stamp: string; readonly connections: Connections } | undefined;

/** Reads everything as of one moment, while others go on writing. */
function read<Result>(
  { dbPath, key, stamp }: GraphSource,
  work: (db: Database, connections: Connections) => Result,
): Result {
  const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  try {
    return db.transaction(() => {
      if (known?.stamp !== stamp) known = { stamp, connections: findConnections(db) };
      return work(db, known.connections);
    })();
  } finally {
    db.close();
  }
}

const writeGraph = (
  source: GraphSource,
  readGraph: (repository: GraphRepository, connections: Connections) => GraphData,
): WrittenGraph =>
  read(source, (db, connections) => {
    const { nodes, edges } = readGraph(createGraphRepository({ db }), connections);
    return { nodes: writeList('nodes', nodes), edges: writeList('edges', edges) };
  });

answerJobs<GraphJobs>({
  findConnections: (source) => read(source, (_, connections) => connections),
  writeCaseGraph: (job) =>
    writeGraph(job, (graph, connections) => graph.getCaseGraph(job.caseId, connections)),
  writeCrossCaseGraph: (job) =>
    writeGraph(job, (graph, connections) => graph.getCrossCaseGraph(job.scope, connections)),
});
