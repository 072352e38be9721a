import { join } from 'node:path';
import {
  findLostStatementFiles,
  listStatementBackupArtifacts,
  type StatementBackupArtifact,
  verifyStatementRestoreArtifacts,
} from '../../../db/statements/statement-backup.ts';
import { backupStopped } from '../../../shared/backup/readiness.ts';
import { hashFilePath } from '../../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-storage.ts';
import type { BackupPart } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';
import { listManagedFolder } from './list-folder.ts';

export const statementsPart: BackupPart = {
  folder: 'statements',
  install: { to: ({ dataDir }) => join(dataDir, 'statements'), label: 'Restored Statement artifacts' },

  async list({ db, dataDir }) {
    const artifacts = listStatementBackupArtifacts(db);
    if (!validateCanonicalManagedPath(dataDir, join(dataDir, 'statements')).ok) {
      throw new Error('Statement storage is not a safe managed directory; backup was not created.');
    }
    const { folders, files } = await listManagedFolder(dataDir, 'statements', 'Statement artifacts');
    refuseLost(dataDir, findLostStatementFiles(artifacts, files)); // Before hours of packing, not after.
    return { folders, files };
  },

  checkPacked({ db, dataDir }, inventory) {
    refuseLost(dataDir, findLostStatementFiles(listStatementBackupArtifacts(db), inventory));
  },

  async checkExtracted(backup) {
    demandFolder(backup, 'statements', {
      since: 5,
      missing: 'Backup metadata requires Statement artifacts, but the Statements directory is missing.',
    });
    await verifyStatementRestoreArtifacts(backup.db, backup.folder, { hashFile });
  },

  async adaptInstalled({ db, dataDir }) {
    await verifyStatementRestoreArtifacts(db.db, dataDir, { hashFile });
  },
};

/** Both checks run in a worker. */
const hashFile = async (path: string): Promise<string> => hashFilePath(path);

function refuseLost(dataDir: string, lost: readonly StatementBackupArtifact[]): void {
  if (!lost.length) return;
  const problem = 'The file is missing or has changed.';
  throw backupStopped(
    lost.map(({ caseNo, label, path }) => ({ caseNo, label, problem, place: join(dataDir, path) })),
  );
}
