/*
 * Answers graph jobs on a database connection, each by reading a graph inside one transaction and
 * packing its nodes and edges as two lists. The connections between all cases are kept between
 * jobs, so that jobs with the same stamp share one search.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GraphData } from '../../shared/graph/graph-data.ts';
import { writeList } from '../../utils/pack-answer.ts';
import { answerReadingJobs } from '../database-reader.ts';
import { type Connections, findConnections } from './connections.ts';
import type { GraphJobs, GraphSource, WrittenGraph } from './graph-jobs.ts';
import { createGraphRepository, type GraphRepository } from './graph-repository.ts';

let known: { readonly stamp: string; readonly connections: Connections } | undefined;

function connectionsOf(db: Database, { stamp }: GraphSource): Connections {
  // Only the latest stamp is remembered: jobs stamped a, a, b search twice, and a later a searches
  // again. The caller must therefore change the stamp whenever the connections may have changed.
  if (known?.stamp !== stamp) known = { stamp, connections: findConnections(db) };
  return known.connections;
}

/** Reads everything as of one moment, while others go on writing. */
const writeGraph = (
  db: Database,
  source: GraphSource,
  readGraph: (repository: GraphRepository, connections: Connections) => GraphData,
): WrittenGraph =>
  db.transaction(() => {
    const { nodes, edges } = readGraph(createGraphRepository({ db }), connectionsOf(db, source));
    return { nodes: writeList('nodes', nodes), edges: writeList('edges', edges) };
  })();

answerReadingJobs<GraphJobs>({
  findConnections: connectionsOf,
  writeCaseGraph: (db, job) =>
    writeGraph(db, job, (repository, connections) => repository.getCaseGraph(job.caseId, connections)),
  writeCrossCaseGraph: (db, job) =>
    writeGraph(db, job, (repository, connections) => repository.getCrossCaseGraph(job.scope, connections)),
});
