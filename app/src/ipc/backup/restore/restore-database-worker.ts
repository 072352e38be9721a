/*
 * Answers the database jobs of a restore, of which adapting the rebuilt database does the most.
 * That job first ties the records to the installed files and proves them, then settles account
 * links and purging, and closes the database. The plain file is checked next, and only then
 * encrypted and checked again if the backup had a passphrase. A step that throws fails the whole
 * job, so the caller never gets a half-adapted result.
 */
import { join, resolve } from 'node:path';
import {
  validateAuthBackupDatabase,
  verifyLiveRestoredDatabase,
} from '../../../db/backup/rebuild/check-database.ts';
import { keepNumbersOfReplaced } from '../../../db/backup/rebuild/keep-numbers.ts';
import { validateAndNormalizeBackupDatabase } from '../../../db/backup/rebuild/rebuild-database.ts';
import { matchRestoredOriginals } from '../../../db/backup/rebuild/restored-originals.ts';
import { openQelDb, type QelDb } from '../../../db/qel-db.ts';
import {
  forceDeleteJournalMode,
  openSqliteDatabase,
  rekeySqliteDatabase,
} from '../../../db/sqlite-driver.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { targetPathKey } from '../../../utils/files/index.ts';
import { answerJobs } from '../../../utils/job-worker.ts';
import { migrateCustodyMedia } from '../../custody/custody-media-migration.ts';
import { verifyRestoredEntityPhotos } from '../../custody/restored-entity-photos.ts';
import { confirmLostDatabase } from '../../workspace/recovery/restore-notes.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-folders.ts';
import type { InstalledBackup } from '../parts/backup-part.ts';
import { BACKUP_PARTS } from '../parts/backup-parts.ts';
import type { KeptAccounts, RestoreDatabaseJobs } from './restore-database-jobs.ts';

answerJobs<RestoreDatabaseJobs>({
  rebuildBackupDatabase: validateAndNormalizeBackupDatabase,
  // A database that can't be used shows as a throw; there is no other result.
  validateAuthDatabase({ authDbPath }) {
    validateAuthBackupDatabase(authDbPath);
    return undefined;
  },
  keepNumbers: ({ dbPath, replaced }) => keepNumbersOfReplaced(dbPath, replaced),
  adaptRestoredDatabase,
});

type AdaptRestored = RestoreDatabaseJobs['adaptRestoredDatabase'];

/**
 * The rest of the payload, dataDir and evidenceRoot, is gathered as the workspace roots.
 */
async function adaptRestoredDatabase({
  dbPath: destDb,
  archive,
  expectedCounts,
  sourcePassphrase,
  createdAt,
  requester,
  keptAccounts,
  ...roots
}: AdaptRestored['payload']): Promise<AdaptRestored['result']> {
  const db = openQelDb({ dbPath: destDb });
  let dueCases: readonly string[];
  try {
    // Comes first, so that a file that can't be proven stops the job before the other settings are
    // touched.
    await adoptInstalledFiles({ db, archive, ...roots });
    if (keptAccounts) keepInvestigators(db, keptAccounts);
    confirmLostDatabase(db); // The backup may be that of an empty database that had replaced a missing one.
    db.rememberRestoredBackup(createdAt);
    dueCases = db.pausePurgingAfterRestore(requester);
    forceDeleteJournalMode(db.db); // The file is copied without a journal.
  } finally {
    // The checks and the encryption below open the file anew, so this connection must be gone,
    // also after an error.
    db.db.close();
  }
  const check = verifyLiveRestoredDatabase({ destDb, expectedCounts, sourcePassphrase: null });
  if (sourcePassphrase === null) return { ...check, dueCases };

  // A missing file has to fail here instead of being created empty.
  const plain = openSqliteDatabase(destDb, { fileMustExist: true });
  try {
    rekeySqliteDatabase(plain, sourcePassphrase);
  } finally {
    plain.close();
  }
  // Opening the file with the passphrase proves that the encrypted copy can be read. This result
  // replaces that of the plain check.
  return { ...verifyLiveRestoredDatabase({ destDb, expectedCounts, sourcePassphrase }), dueCases };
}

/**
 * The links are stored by account id, so those of another workspace would give users other people's names. The
 * backup's links of the same people are kept: a workspace that was emptied before the restore has none of its own.
 */
function keepInvestigators(db: QelDb, { displayNames, investigatorLinks }: KeptAccounts): void {
  const restored = Object.entries(readRecord(db.getSetting('user_investigator_links')));
  // A link stays if its name is that of the active account with the same id. If id 7 is Ann in the
  // backup but Bob here, the link is dropped. An id without an active account compares as null.
  const samePeople = restored.filter(
    ([id, link]) => readRecord(link).displayName === (displayNames[id] ?? null),
  );
  // The workspace's own links are spread last, so they win over the backup's for the same id.
  const links = { ...Object.fromEntries(samePeople), ...investigatorLinks };
  db.storeSharedSetting('user_investigator_links', links);
}

async function adoptInstalledFiles(backup: InstalledBackup): Promise<void> {
  const { db, evidenceRoot } = backup;
  // The root and the paths are moved to this workspace before the originals are matched, because
  // the matching works on files below that root.
  storeEvidenceRoot(db, backup);
  db.rewriteEvidencePaths(evidenceRoot);
  matchRestoredOriginals(db, evidenceRoot);
  const { failures } = await migrateCustodyMedia({ db, evidenceRoot, allowRecordedSourceFallback: false });
  // One failure is enough to stop, and only the first is named.
  if (failures[0]) {
    const { evidenceId, reason } = failures[0];
    throw new Error(
      `Restore cannot continue because custody media for EV-${evidenceId} failed verification: ${reason}`,
    );
  }
  await verifyRestoredEntityPhotos(db, evidenceRoot);
  // The parts take their turns one after another on the same connection; those without this step
  // are passed over.
  for (const part of BACKUP_PARTS) await part.adaptInstalled?.(backup);
}

/** The backup may name a root of another computer, with which the workspace couldn't open. */
function storeEvidenceRoot(db: QelDb, { dataDir, evidenceRoot }: WorkspaceRoots): void {
  // With the data in /data, a root of /data/evidence is the default and is stored as ''. A root of
  // /mnt/ev is stored as it is, with the flag set.
  const useCustomEvidenceRoot =
    targetPathKey(resolve(evidenceRoot)) !== targetPathKey(resolve(join(dataDir, 'evidence')));
  // The stored settings are spread first, so the two root values override them and the other keys
  // stay.
  db.setSetting('storage', {
    ...readRecord(db.getSetting('storage')),
    evidenceRoot: useCustomEvidenceRoot ? evidenceRoot : '',
    useCustomEvidenceRoot,
  });
}
