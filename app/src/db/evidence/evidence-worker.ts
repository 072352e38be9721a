import { writeList } from '../../shared/packed-rows.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import type { EvidenceJobs } from './evidence-jobs.ts';
import { createEvidenceList } from './evidence-list.ts';

answerJobs<EvidenceJobs>({
  listEvidence({ dbPath, key, caseId }) {
    const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
    try {
      return writeList('evidence', createEvidenceList({ db })(caseId));
    } finally {
      db.close();
    }
  },
});
