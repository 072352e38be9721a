import { findConnectionsInWorker } from '../../db/graph/connection-jobs.ts';
import type { Connections } from '../../db/graph/connections.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { getRuntimeCaseDbPassphrase } from '../workspace/encryption/case-db-security.ts';

interface Found {
  readonly stamp: string;
  readonly connections: Promise<Connections>;
}

/** Forgotten with their database. */
const foundIn = new WeakMap<QelDb, Found>();

/** What connects the cases, with every change that was made before this call. */
export function findCaseConnections(db: QelDb): Promise<Connections> {
  const stamp = db.getChangeStamp();
  const known = foundIn.get(db);
  if (known?.stamp === stamp) return known.connections;
  const connections = findConnectionsInWorker({ dbPath: db.dbPath, key: getRuntimeCaseDbPassphrase() });
  foundIn.set(db, { stamp, connections });
  connections.catch(() => foundIn.delete(db)); // The next request tries again.
  return connections;
}
