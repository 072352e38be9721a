/*
 * Answers the database jobs inside a worker. Each job gets a connection that is opened for it
 * alone and closed when its work ends, so jobs share no state here. The readiness and heat map
 * jobs open the file read-only.
 */
import { existsSync } from 'node:fs';
import { answerJobs } from '../../utils/job-worker.ts';
import { provePassphrase } from '../first-page.ts';
import { listHeatItems } from '../maps/heat-items.ts';
import { readHeatMap } from '../maps/heat-map.ts';
import { forceDeleteJournalMode, openSqliteDatabase, rekeySqliteDatabase } from '../sqlite-driver.ts';
import { createConsistentSqliteSnapshot } from '../sqlite-snapshot.ts';
import type { DatabaseFile, DatabaseJobs } from './database-jobs.ts';
import { checkReadiness } from './readiness/readiness-view.ts';

/**
 * Closes the connection as soon as `work` returns or throws, so a result mustn't still depend on
 * it.
 */
function withDatabase<Result>(
  { dbPath, key }: DatabaseFile,
  work: (db: ReturnType<typeof openSqliteDatabase>) => Result,
  readonly = false,
): Result {
  const db = openSqliteDatabase(dbPath, { fileMustExist: true, key, readonly });
  try {
    return work(db);
  } finally {
    db.close();
  }
}

answerJobs<DatabaseJobs>({
  copyDatabase: ({ destination, ...file }) =>
    withDatabase(file, (db) => createConsistentSqliteSnapshot(db, destination)),
  openDatabase: (file) => {
    const { dbPath, key } = file;
    // Opening can roll back a leftover journal, which writes to the file, so the passphrase is
    // proved first.
    if (key !== null && existsSync(`${dbPath}-journal`)) provePassphrase(dbPath, key);
    return withDatabase(file, () => undefined);
  },
  rekeyDatabase: ({ newKey, ...file }) =>
    withDatabase(file, (db) => {
      // Must come before the rekey, which the cipher library doesn't support in WAL mode.
      forceDeleteJournalMode(db);
      rekeySqliteDatabase(db, newKey);
      return undefined;
    }),
  checkReadiness: ({ evidenceRoot, dataRoot, ...file }) =>
    withDatabase(file, (db) => checkReadiness({ db, evidenceRoot, dataRoot }), true),
  readHeatMap: ({ dbPath, key, ...request }) =>
    withDatabase({ dbPath, key }, (db) => readHeatMap(db, request), true),
  listHeatItems: (file) => withDatabase(file, (db) => JSON.stringify({ list: listHeatItems(db) }), true),
});
