import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../shared/errors.ts';
import { isDiskFull } from '../utils/disk-full.ts';
import type { MaintenanceJobMessage, MaintenanceJobStart } from '../utils/maintenance-jobs.ts';
import { openQelDb, type QelDb } from './qel-db.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';

const start: MaintenanceJobStart = workerData;

function doJob(db: QelDb): object {
  if (start.type === 'retentionSweep') {
    const counts = db.runRetentionSweep();
    if (counts.purged) db.reclaimPurgedSpace(null);
    return counts;
  }
  const { caseId, actor } = start.payload;
  const result = db.purgeCase(caseId, actor);
  if (!result.ok) throw new Error(result.error);
  db.reclaimPurgedSpace(caseId);
  return result;
}

/** The host holds the workspace for this job, so the database opens without asking for access. */
function run(): MaintenanceJobMessage {
  const { dbPath, passphrase: key } = start.payload;
  try {
    const openDatabase = () => openSqliteDatabase(dbPath, { fileMustExist: true, key });
    const db = openQelDb({ dbPath, openDatabase });
    try {
      return { kind: 'done', result: doJob(db) };
    } finally {
      db.db.close();
    }
  } catch (error) {
    const stack = error instanceof Error ? error.stack : undefined;
    return {
      kind: 'error',
      error: { message: messageOf(error), stack, ...(isDiskFull(error) && { code: 'ENOSPC' }) },
    };
  }
}

parentPort?.postMessage(run());
