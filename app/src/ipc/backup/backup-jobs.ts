import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import type { StoppingFile } from '../../shared/backup/readiness.ts';
import { jobRunner } from '../../utils/job-worker.ts';
import type { WorkspaceRoots } from '../workspace/workspace-folders.ts';

/** A backup whose databases have been copied. */
export interface StagedBackup extends WorkspaceRoots, DatabaseFile {
  /** The private folder that holds the copies. */
  readonly staging: string;
}

/** What `backup_meta.json` says of the files, as far as audit row and answer repeat it. */
export interface BackupFacts {
  readonly qualifications: { readonly firstObservedBaselines: number };
  readonly recon: Readonly<
    Record<'recoveredRecordCount' | 'opaqueRecordCount' | 'derivedHashRecordCount', number>
  >;
}

/** What a backup has to know of its database copy. It takes as long as the workspace has files. */
export interface BackupJobs {
  /** Writes the list of everything that the archive will hold, and of the originals that stop the backup. */
  readonly listBackupFiles: {
    readonly payload: StagedBackup & {
      readonly listPath: string;
      /** Where files are left that lose their names from now on (`vacated-names.ts`). */
      readonly vacated: string;
      /** The files of the private folder that go to the top of the archive. */
      readonly topFiles: readonly string[];
      /** The first members of `backup_meta.json`. */
      readonly members: object;
    };
    readonly result: { readonly facts: BackupFacts; readonly isComplete: boolean };
  };
  /** What else than the evidence would stop a backup of the database, which may be in use. */
  readonly findStoppingFiles: {
    readonly payload: Omit<StagedBackup, 'staging'>;
    readonly result: readonly StoppingFile[];
  };
}

export const runBackupJob = jobRunner<BackupJobs>('backup-job-worker.js');
