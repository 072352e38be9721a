import type { Connections } from '../../db/graph/connections.ts';
import {
  type GraphSource,
  graphReader,
  type WrittenGraph,
  writeCaseGraph,
} from '../../db/graph/graph-jobs.ts';
import type { GraphScope } from '../../db/graph/graph-repository.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { GraphData } from '../../shared/graph/graph-data.ts';
import { writtenList } from '../../utils/pack-answer.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';

const sourceOf = (db: QelDb): GraphSource => ({
  ...caseDatabaseFile(db),
  stamp: db.getChangeStamp(),
});

/** What connects the cases, with every change that was made before this call. */
export const findCaseConnections = (db: QelDb): Promise<Connections> =>
  graphReader.run('findConnections', sourceOf(db));

/** For the page. A large graph would keep the host from answering others. */
export const readCaseGraph = async (db: QelDb, caseId: number): Promise<GraphData> =>
  asAnswer(await writeCaseGraph(sourceOf(db), caseId));

/** For the page, too. */
export const readCrossCaseGraph = async (db: QelDb, scope: GraphScope): Promise<GraphData> =>
  asAnswer(await graphReader.run('writeCrossCaseGraph', { ...sourceOf(db), scope }));

const asAnswer = ({ nodes, edges }: WrittenGraph): GraphData => ({
  nodes: writtenList(nodes),
  edges: writtenList(edges),
});
