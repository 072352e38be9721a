/*
 * Does the backup's database work in a worker: one job writes the packing list of an archive, the
 * other reports what would stop a backup. Both open the case database read-only through `withCopy`
 * and ask the backup parts what they hold. The list goes to a file, and only the facts and whether
 * it is complete return to the caller.
 */
import { statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import type { StoppingFile } from '../../shared/backup/readiness.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { type PackingList, removeTreeSync } from '../../utils/files/index.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import { createWorkFolder, READINESS_PREFIX } from '../workspace/recovery/leftover-folders.ts';
import type { BackupFacts, BackupJobs, StagedBackup } from './backup-jobs.ts';
import type { BackupContribution, BackupPart, BackupSource } from './parts/backup-part.ts';
import { BACKUP_PARTS } from './parts/backup-parts.ts';
import { evidencePart } from './parts/evidence-part.ts';

async function withCopy<Result>(
  { dbPath, key, staging, dataDir, evidenceRoot, vacated }: StagedBackup & Pick<BackupSource, 'vacated'>,
  work: (backup: BackupSource) => Promise<Result>,
): Promise<Result> {
  const db = openSqliteDatabase(dbPath, { readonly: true, fileMustExist: true, key });
  // `work` must be async: an error thrown before it returns its promise would skip `finally` and
  // leave the database open.
  return work({ db, dbPath, key, staging, dataDir, evidenceRoot, vacated }).finally(() => db.close());
}

const stoppedBy = ({ folder }: BackupPart, error: unknown): StoppingFile[] => [
  { caseNo: null, label: `Folder ${folder}`, problem: messageOf(error), place: '' },
];

/** What stops a part, whatever the reason. */
const findStopping = (part: BackupPart, backup: BackupSource): Promise<readonly StoppingFile[]> =>
  part.list(backup).then(
    ({ stopping = [] }) => stopping,
    (error) => stoppedBy(part, error),
  );

/** A record that can't be right stops the backup, too, but must not hide the lost and damaged files of other parts. */
const listPart = (part: BackupPart, backup: BackupSource): Promise<BackupContribution> =>
  part.list(backup).catch((error) => {
    if (codeOf(error)) throw error; // The system's, such as a full disk.
    // The entry makes the list incomplete, while the parts after this one are still asked.
    return { files: [], stopping: stoppedBy(part, error) };
  });

/**
 * Both messages are the same, since nothing but the backup should touch a private copy.
 */
function describeTopFile(staging: string, path: string): PackingList['files'][number] {
  const source = join(staging, path);
  const changed = 'A private copy changed while it was packed. The backup was stopped.';
  return { path, source, sizeBytes: statSync(source).size, sha256: null, changed, unreadable: changed };
}

answerJobs<BackupJobs>({
  listBackupFiles: ({ listPath, vacated, topFiles, members, ...staged }) =>
    withCopy({ ...staged, vacated }, async (backup) => {
      const contributions: BackupContribution[] = [];
      // One after another, which keeps the contributions in the order of the parts.
      for (const part of BACKUP_PARTS) contributions.push(await listPart(part, backup));
      const partFolders = BACKUP_PARTS.map(({ folder }) => folder);
      // If two parts give the same fact, the later one wins. The facts are also spread last into
      // the metadata, where they replace the `qualifications: null` set at staging.
      const facts = Object.assign({}, ...contributions.map(({ meta }) => meta)) as BackupFacts;
      const list: PackingList = {
        folders: [...partFolders, ...contributions.flatMap(({ folders = [] }) => folders)],
        files: [
          ...topFiles.map((name) => describeTopFile(staged.staging, name)),
          ...contributions.flatMap(({ files }) => files),
        ],
        stopping: contributions.flatMap(({ stopping = [] }) => stopping),
        vacated,
        metadata: {
          path: 'backup_meta.json',
          members: { ...members, includes: [...topFiles, ...partFolders], ...facts },
        },
      };
      writeFileSync(listPath, JSON.stringify(list));
      // A false `isComplete` on the first round makes the caller copy the databases and list once
      // more.
      return { facts, isComplete: !list.stopping.length };
    }),

  async findStoppingFiles(given) {
    const staging = createWorkFolder(tmpdir(), READINESS_PREFIX);
    // The evidence part isn't asked, so this answer says nothing about evidence files.
    const parts = BACKUP_PARTS.filter((part) => part !== evidencePart);
    try {
      // Awaited here so that the folder outlives the parts that may still use it.
      return await withCopy({ ...given, staging, vacated: null }, async (backup) =>
        (await Promise.all(parts.map((part) => findStopping(part, backup)))).flat(),
      );
    } finally {
      removeTreeSync(staging);
    }
  },
});
