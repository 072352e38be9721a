/*
 * Carries out the restore's file jobs in a worker, where hashing, comparing and deleting don't
 * hold up the host.
 */
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import { answerJobs } from '../../../utils/job-worker.ts';
import { BACKUP_PARTS } from '../parts/backup-parts.ts';
import { describeBackup, readExtractedHashes } from './describe-backup.ts';
import { removePathStrict } from './remove-strictly.ts';
import type { RestoreFileJobs } from './restore-file-jobs.ts';
import { sealSnapshot } from './safety-manifest.ts';

answerJobs<RestoreFileJobs>({
  describeBackup,
  async checkBackupParts({ dbPath, hashesPaths, ...backup }) {
    const db = openSqliteDatabase(dbPath, { readonly: true });
    const hashes = readExtractedHashes(hashesPaths);
    try {
      // The parts take turns on one read-only connection, and the first that throws ends the
      // check. A part without `checkExtracted` is passed over.
      for (const part of BACKUP_PARTS) await part.checkExtracted?.({ ...backup, db, hashes });
    } finally {
      db.close();
    }
    return undefined;
  },
  sealSnapshot,
  removeStrictly({ removals }) {
    for (const { path, label } of removals) removePathStrict(path, { label });
    return undefined;
  },
});
