import type { DatabaseFile } from '../backup/database-jobs.ts';
import { createDatabaseReader } from '../database-reader.ts';

export interface EvidenceJobs {
  /** The evidence of a case as a member of its bundle, packed for `writtenList`. */
  readonly listEvidence: {
    readonly payload: DatabaseFile & { readonly caseId: number };
    readonly result: readonly string[];
  };
}

export const evidenceReader = createDatabaseReader<EvidenceJobs>('evidence-worker.js');
