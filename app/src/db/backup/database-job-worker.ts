import { doJobOfWorker } from '../../utils/job-worker.ts';
import { forceDeleteJournalMode, openSqliteDatabase, rekeySqliteDatabase } from '../sqlite-driver.ts';
import { createConsistentSqliteSnapshot } from '../sqlite-snapshot.ts';
import type { DatabaseFile, DatabaseJobs } from './database-jobs.ts';

function withDatabase<Result>(
  { dbPath, key }: DatabaseFile,
  work: (db: ReturnType<typeof openSqliteDatabase>) => Result,
): Result {
  const db = openSqliteDatabase(dbPath, { fileMustExist: true, key });
  try {
    return work(db);
  } finally {
    db.close();
  }
}

await doJobOfWorker<DatabaseJobs>({
  copyDatabase: ({ destination, ...file }) =>
    withDatabase(file, (db) => createConsistentSqliteSnapshot(db, destination)),
  rekeyDatabase: ({ newKey, ...file }) =>
    withDatabase(file, (db) => {
      forceDeleteJournalMode(db);
      rekeySqliteDatabase(db, newKey);
      return undefined;
    }),
});
