import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import type { PackingList } from '../../utils/files/index.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import type { BackupFacts, BackupJobs, StagedBackup } from './backup-jobs.ts';
import type { BackupSource } from './parts/backup-part.ts';
import { BACKUP_PARTS } from './parts/backup-parts.ts';

async function withCopy<Result>(
  { dbPath, key, staging, dataDir, evidenceRoot }: StagedBackup,
  work: (backup: BackupSource) => Promise<Result>,
): Promise<Result> {
  const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  return work({ db, dbPath, key, staging, dataDir, evidenceRoot }).finally(() => db.close());
}

function describeTopFile(staging: string, path: string): PackingList['files'][number] {
  const source = join(staging, path);
  const changed = 'A private copy changed while it was packed. The backup was stopped.';
  return { path, source, sizeBytes: statSync(source).size, sha256: null, changed, unreadable: changed };
}

answerJobs<BackupJobs>({
  listBackupFiles: ({ listPath, vacated, topFiles, members, ...staged }) =>
    withCopy(staged, async (backup) => {
      const contributions = [];
      for (const part of BACKUP_PARTS) contributions.push(await part.list(backup));
      const partFolders = BACKUP_PARTS.map(({ folder }) => folder);
      const facts = Object.assign({}, ...contributions.map(({ meta }) => meta)) as BackupFacts;
      const list: PackingList = {
        folders: [...partFolders, ...contributions.flatMap(({ folders = [] }) => folders)],
        files: [
          ...topFiles.map((name) => describeTopFile(staged.staging, name)),
          ...contributions.flatMap(({ files }) => files),
        ],
        vacated,
        metadata: {
          path: 'backup_meta.json',
          members: { ...members, includes: [...topFiles, ...partFolders], ...facts },
        },
      };
      writeFileSync(listPath, JSON.stringify(list));
      return facts;
    }),

  checkPackedFiles: ({ inventoryPath, ...staged }) =>
    withCopy(staged, async (backup) => {
      const inventory = JSON.parse(readFileSync(inventoryPath, 'utf8'));
      for (const part of BACKUP_PARTS) part.checkPacked?.(backup, inventory);
      return undefined;
    }),
});
