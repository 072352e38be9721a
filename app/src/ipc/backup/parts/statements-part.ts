/*
 * Backs up and restores the files under the data folder's `statements`. `list` joins what the
 * database records with what lies on disk, so that a recorded file is packed with its recorded
 * hash and a lost one is reported instead. The same verification then runs twice, first on the
 * unpacked archive with its own database, and after installation on the live data folder.
 */
import { join } from 'node:path';
import {
  findLostStatementFiles,
  listStatementBackupArtifacts,
  type StatementBackupArtifact,
  verifyStatementRestoreArtifacts,
} from '../../../db/statements/statement-backup.ts';
import { type FileToPack, hashFilePath } from '../../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-storage.ts';
import type { BackupPart } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';
import { listManagedFolder } from './list-folder.ts';

const PROBLEM = 'The file is missing or has changed.';
/**
 * Paths match without regard to case: `statements/A.pdf` in the database and `statements/a.pdf` on
 * disk give one key.
 */
const keyOf = (path: string): string => path.toLowerCase();

export const statementsPart: BackupPart = {
  folder: 'statements',
  install: { to: ({ dataDir }) => join(dataDir, 'statements'), label: 'Restored Statement artifacts' },

  async list({ db, dataDir }) {
    const artifacts = listStatementBackupArtifacts(db);
    if (!validateCanonicalManagedPath(dataDir, join(dataDir, 'statements')).ok) {
      throw new Error('Statement storage is not a safe managed directory; backup was not created.');
    }
    const { folders, files } = await listManagedFolder(dataDir, 'statements', 'Statement artifacts');
    // Revisions share an original, which the first one names.
    const recorded = new Map<string, StatementBackupArtifact>();
    for (const artifact of artifacts) {
      const key = keyOf(artifact.path);
      // One entry for each key also means that a lost original shared by three revisions appears
      // once in `stopping`.
      if (!recorded.has(key)) recorded.set(key, artifact);
    }
    const describe = ({ caseNo, label, path }: StatementBackupArtifact) => {
      const place = join(dataDir, path);
      return { caseNo, label, place };
    };
    const proven = files.map((file): FileToPack => {
      const artifact = recorded.get(keyOf(file.path));
      // A file that no row names is passed on just as the listing gave it, without a recorded
      // hash.
      if (!artifact) return file;
      const { mayBeGone, ...original } = file;
      const { sha256 } = artifact;
      return { ...original, sha256, original: describe(artifact), changed: PROBLEM, unreadable: PROBLEM };
    });
    // Holds keys, not artifacts: if one revision counts as lost, the file it shares leaves `files`
    // and the first record of that key goes to `stopping`, so no path ends up in both.
    const lost = new Set(findLostStatementFiles(artifacts, proven).map(({ path }) => keyOf(path)));
    return {
      folders,
      files: proven.filter(({ path }) => !lost.has(keyOf(path))),
      stopping: [...recorded]
        .filter(([key]) => lost.has(key))
        .map(([, artifact]) => ({ ...describe(artifact), problem: PROBLEM })),
    };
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
