import type { EvidenceLibraryPage, EvidenceUsageCounts } from '../../shared/evidence/library.ts';
import type { EvidenceTypeCount } from '../../shared/reports/case-totals.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';
import { createDatabaseReader } from '../database-reader.ts';
import type { LibraryOptions } from './library-query.ts';

export interface EvidenceJobs {
  /** The evidence of a case as a member of its bundle, packed for `writtenList`. */
  readonly listEvidence: {
    readonly payload: DatabaseFile & { readonly caseId: number };
    readonly result: readonly string[];
  };
  /** As `listEvidenceLibrary`. What it has counted and found is kept for the next page, while `stamp` is the same. */
  readonly readLibrary: {
    readonly payload: DatabaseFile & { readonly stamp: string; readonly options: LibraryOptions };
    readonly result: EvidenceLibraryPage;
  };
  /** As `getEvidenceTypeBreakdown`. */
  readonly countKinds: {
    readonly payload: DatabaseFile & { readonly caseIds: unknown };
    readonly result: readonly EvidenceTypeCount[];
  };
  /** As `getEvidenceUsageCounts`. */
  readonly countUsage: { readonly payload: DatabaseFile; readonly result: EvidenceUsageCounts };
}

export const evidenceReader = createDatabaseReader<EvidenceJobs>('evidence-worker.js');
