import type { CaseDbSecurityConfig } from '../../../shared/backup/encryption.ts';
import { jobRunner } from '../../../utils/job-worker.ts';
import type { ExtractedBackup } from '../parts/backup-part.ts';

/** An extracted archive, proven against its own inventory. */
export interface BackupDescription extends Omit<ExtractedBackup, 'db' | 'hashes'> {
  readonly security: CaseDbSecurityConfig;
}

export interface StrictRemoval {
  readonly path: string;
  /** Names it in messages. */
  readonly label: string;
}

/**
 * A restore's work on files that would hold up the host: it grows with their number, or waits for programs that have
 * them open.
 */
export interface RestoreFileJobs {
  /** Refuses an archive that isn't whole. The extraction has hashed its files. */
  readonly describeBackup: {
    readonly payload: { readonly folder: string; readonly hashesPaths: readonly string[] };
    readonly result: BackupDescription;
  };
  /** Lets each part of the backup compare its files with the rebuilt database. */
  readonly checkBackupParts: {
    readonly payload: Omit<BackupDescription, 'security'> & {
      readonly dbPath: string;
      readonly hashesPaths: readonly string[];
    };
    readonly result: undefined;
  };
  /** Hashes a complete safety snapshot into its manifest. */
  readonly sealSnapshot: {
    readonly payload: { readonly safetyDir: string; readonly restoreAuthDb: boolean };
    readonly result: { readonly manifestSha256: string; readonly sizeBytes: number };
  };
  /** Removes files and whole folders, in order, and proves that they are gone. */
  readonly removeStrictly: {
    readonly payload: { readonly removals: readonly StrictRemoval[] };
    readonly result: undefined;
  };
}

export const runRestoreFileJob = jobRunner<RestoreFileJobs>('restore-file-worker.js');
