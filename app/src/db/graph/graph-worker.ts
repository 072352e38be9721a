import { answerJobs } from '../../utils/job-worker.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import type { ConnectionJobs } from './connection-jobs.ts';
import { findConnections } from './connections.ts';

answerJobs<ConnectionJobs>({
  findConnections({ dbPath, key }) {
    const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
    try {
      return findConnections(db);
    } finally {
      db.close();
    }
  },
});
