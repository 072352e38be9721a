import { writeList } from '../../utils/pack-answer.ts';
import { answerReadingJobs } from '../database-reader.ts';
import type { EvidenceJobs } from './evidence-jobs.ts';
import { createEvidenceList } from './evidence-list.ts';

answerReadingJobs<EvidenceJobs>({
  listEvidence: (db, { caseId }) => writeList('evidence', createEvidenceList({ db })(caseId)),
});
