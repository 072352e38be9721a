import { jobRunner } from '../../../utils/job-worker.ts';
import type { CaseDbSecuritySnapshotRef } from './change-journal.ts';
import type { SnapshotRequest } from './snapshot-files.ts';
import type { SnapshotRestore } from './snapshot-restore.ts';

export interface SnapshotJobs {
  readonly create: { readonly payload: SnapshotRequest; readonly result: CaseDbSecuritySnapshotRef };
  readonly restore: { readonly payload: SnapshotRestore; readonly result: undefined };
  /** Returns the files that could not be overwritten before they were deleted. */
  readonly remove: {
    readonly payload: { readonly dataDir: string; readonly safetyDir: string };
    readonly result: readonly string[];
  };
}

/** These jobs belong to no request: a rollback must go on when the administrator's session has ended. */
export const runSnapshotJob = jobRunner<SnapshotJobs>('safety-snapshot-worker.js');
