/*
 * Runs the retention sweep and the purge of a case as jobs, each on a database that is opened for
 * it and closed afterwards. Both reclaim space only once something was purged.
 */
import { answerJobs } from '../utils/job-worker.ts';
import type { MaintenanceJobs } from '../utils/maintenance-jobs.ts';
import { openQelDb, type QelDb } from './qel-db.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';

type Workspace = Pick<MaintenanceJobs['purgeCase']['payload'], 'dbPath' | 'passphrase'>;

/** The host holds the workspace for this job, so the database opens without asking for access. */
function withDatabase<Result>({ dbPath, passphrase: key }: Workspace, work: (db: QelDb) => Result): Result {
  const openDatabase = () => openSqliteDatabase(dbPath, { fileMustExist: true, key });
  const db = openQelDb({ dbPath, openDatabase });
  // The database closes as soon as `work` returns, so `work` must be synchronous and return
  // nothing that still reads from it.
  try {
    return work(db);
  } finally {
    db.db.close();
  }
}

answerJobs<MaintenanceJobs>({
  retentionSweep: ({ packages, administrators, ...workspace }) =>
    withDatabase(workspace, (db) => {
      const counts = db.runRetentionSweep(packages, administrators);
      if (counts.purged) db.reclaimPurgedSpace(null);
      return counts;
    }),
  purgeCase: ({ caseId, actor, provenPackages, ...workspace }) =>
    withDatabase(workspace, (db) => {
      const result = db.purgeCase(caseId, actor, { provenPackages });
      // Turns a refused purge into a failed job, before any space is reclaimed.
      if (!result.ok) throw new Error(result.error);
      db.reclaimPurgedSpace(caseId);
      return result;
    }),
});
