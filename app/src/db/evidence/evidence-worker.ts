/*
 * Answers the evidence reading jobs for listings, library pages and counts, each with the database
 * handed to it. The jobs that open the library share `keep`, which can ask for the latest `stamp`.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writeList } from '../../utils/pack-answer.ts';
import { answerReadingJobs } from '../database-reader.ts';
import { addUnicodeSearch } from '../search/unicode-search.ts';
import { createCaseTotals } from './case-totals.ts';
import type { EvidenceJobs } from './evidence-jobs.ts';
import { createEvidenceLibrary, keepWhileUnchanged } from './evidence-library.ts';
import { createEvidenceList } from './evidence-list.ts';

let stamp = '';
const keep = keepWhileUnchanged(() => stamp);

answerReadingJobs<EvidenceJobs>({
  listEvidence: (db, { caseId }) => writeList('evidence', createEvidenceList({ db })(caseId)),

  readLibrary(db, payload, throwIfClosing) {
    // Must be set before the library is read, since `keep` gets the stamp through its callback and
    // would otherwise see that of an earlier job.
    stamp = payload.stamp;
    return openLibrary(db, throwIfClosing).listEvidenceLibrary(payload.options);
  },

  countKinds: (db, { caseIds }) => createCaseTotals({ db }).getEvidenceTypeBreakdown(caseIds),

  countUsage: (db, _payload, throwIfClosing) => openLibrary(db, throwIfClosing).getEvidenceUsageCounts(),
});

function openLibrary(db: Database, throwIfClosing: () => void) {
  addUnicodeSearch(db, throwIfClosing);
  return createEvidenceLibrary({ db, runTransaction: (work) => db.transaction(work)() }, keep);
}
