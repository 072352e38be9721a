import type { DatabaseFile } from '../../../db/backup/database-jobs.ts';
import type { RestoredDatabaseCheck } from '../../../db/backup/rebuild/check-database.ts';
import type { KnownNumbers } from '../../../db/backup/rebuild/keep-numbers.ts';
import type {
  BackupDatabaseFiles,
  BackupDatabaseValidation,
} from '../../../db/backup/rebuild/rebuild-database.ts';
import type { BackupSourceCounts } from '../../../db/backup/rebuild/row-counts.ts';
import { jobRunner } from '../../../utils/job-worker.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-folders.ts';
import type { CheckedArchive } from '../parts/backup-part.ts';

/** The active accounts of the workspace, by id. */
export interface KeptAccounts {
  readonly displayNames: Readonly<Record<string, string>>;
  /** The setting `user_investigator_links`. */
  readonly investigatorLinks: object;
}

/** The database work of a restore. It takes as long as the database is large, so it never runs on the host's thread. */
export interface RestoreDatabaseJobs {
  /**
   * Builds a database of the current schema from an archive's. Nothing live changes. A wrong passphrase fails with
   * `SQLITE_NOTADB`.
   */
  readonly rebuildBackupDatabase: {
    readonly payload: BackupDatabaseFiles;
    readonly result: BackupDatabaseValidation;
  };
  /** Rejects unless an archive's user database can replace the live one. */
  readonly validateAuthDatabase: {
    readonly payload: { readonly authDbPath: string };
    readonly result: undefined;
  };
  /**
   * Call it before anything live changes: the rebuilt database must not give the numbers of the one that it replaces
   * again.
   */
  readonly keepNumbers: {
    readonly payload: { readonly dbPath: string; readonly replaced: DatabaseFile };
    readonly result: KnownNumbers;
  };
  /**
   * Points the rebuilt database to the installed files, proves the media, and checks the database. With a passphrase
   * it is then encrypted and checked again. The file is ready to be copied into place, with automatic purging paused.
   */
  readonly adaptRestoredDatabase: {
    readonly payload: WorkspaceRoots & {
      readonly dbPath: string;
      readonly archive: CheckedArchive;
      readonly expectedCounts: BackupSourceCounts;
      readonly sourcePassphrase: string | null;
      /** When the backup was made, in ISO 8601; '' if the archive doesn't say. */
      readonly createdAt: string;
      /** Who restores it. */
      readonly requester: string;
      /** Null if the backup's accounts are restored too. */
      readonly keptAccounts: KeptAccounts | null;
    };
    readonly result: RestoredDatabaseCheck & {
      /** The numbers of the cases that would be purged now. */
      readonly dueCases: readonly string[];
    };
  };
}

export const runRestoreDatabaseJob = jobRunner<RestoreDatabaseJobs>('restore-database-worker.js');
