import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { purgeJournalFolder, reconcileCasePurgeJournals } from '../../db/cases/purge/purge-journal.ts';
import { openQelDb, type QelDb } from '../../db/qel-db.ts';
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import { QelError } from '../../shared/errors.ts';
import {
  assertFileJobResource,
  bindFileJobResource,
  prepareFileJobResourceReplacement,
  type WorkspaceResource,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { findEvidenceRoots } from '../../utils/storage/managed-directories.ts';
import { openManagedCaseDatabase } from './encryption/case-db-security.ts';
import { closeFailed, closeLiveCaseDbHandles, type LiveCloseResult } from './live-case-db.ts';
import type { CorruptDbRecoveryHold } from './recovery/corrupt-db-recovery-hold.ts';
import { beginAfterEarlierOriginals } from './recovery/earlier-originals.ts';
import {
  beginReplacement,
  isDatabaseThere,
  setForeignJournalsAside,
  tellOfReplacement,
} from './recovery/replaced-database.ts';
import { noteLostDatabase } from './recovery/restore-notes.ts';
import { assertNoPendingRestore } from './recovery/restore-recovery.ts';
import { assertNoUnfinishedReset } from './recovery/workspace-reset.ts';
import { CASE_DB } from './workspace-folders.ts';
import {
  assertWorkspaceDatabaseAccess,
  evaluateWorkspaceProcessRecord,
} from './workspace-maintenance-coordinator.ts';

const log = logFor('ipc');

const RECONCILIATION_INTERVAL_MS = 5 * 60_000;

/** This process's case database. It opens on first use, and again after a close. */
export interface CaseDatabase {
  readonly dbPath: string;
  /**
   * Returns the open database. Throws during a restore, a recovery or another's maintenance, and for a request whose
   * database has been closed since it first used it. With `replacesDamaged`, a missing file is no loss.
   */
  ensureDb(options?: { readonly allowPendingRecovery?: boolean; readonly replacesDamaged?: boolean }): QelDb;
  /** The database if it is open. */
  getDbRef(): QelDb | undefined;
  /** A second connection, for rows that must not wait until the workspace is opened. Its owner closes it. */
  openSystemLogDb(): QelDb;
  /**
   * Closes the database so that its file can be moved, copied or given to another user. With `strict` every step
   * must succeed. With `resourceReplacement` the rest of the request may go on with the reopened database.
   */
  closeLiveCaseDb(options?: {
    readonly strict?: boolean;
    readonly resourceReplacement?: boolean;
  }): LiveCloseResult;
  /** Closes the database without a checkpoint, as a damaged one requires. With `strict` a failure is thrown. */
  closeAndResetDbRef(options?: { readonly strict?: boolean }): void;
  /** The next use looks again for purges that were interrupted; a maintenance job may have died in one. */
  lookForInterruptedPurges(): void;
  /** Runs before each close: whoever reads the file with a connection of their own closes it there. */
  beforeClose(endReading: () => void): void;
  /** Closes the database for good: the process is about to end. */
  closeDb(): void;
  /** Refuses once the database is closed for good. */
  assertNotEnding(): void;
}

export interface CaseDatabaseNeeds {
  readonly dataDir: string;
  readonly recoveryHold: Pick<CorruptDbRecoveryHold, 'assertDatabaseAccess'>;
  /** Closes the second connection, or throws. */
  readonly closeSystemLogDb: () => void;
  /**
   * Settles the imports, removals and renames of evidence that a crash interrupted. Called at each opening, before the
   * first use.
   */
  readonly reconcileEvidenceJournals: (db: QelDb, dataDir: string) => void;
}

export function createCaseDatabase({
  dataDir,
  recoveryHold,
  closeSystemLogDb,
  reconcileEvidenceJournals,
}: CaseDatabaseNeeds): CaseDatabase {
  const dbPath = join(dataDir, CASE_DB);
  let current: QelDb | undefined;
  let systemLog: QelDb | undefined;
  const readers: (() => void)[] = [];
  const endReading = () => readers.forEach((end) => void end());
  let isEnding = false;
  let areEvidenceJournalsReconciled = false;
  /** When to look for interrupted purges again, on the monotonic clock. */
  let nextReconciliation = 0;

  const getCurrent = (): WorkspaceResource => ({
    wrapper: current ?? null,
    rawDb: current?.db ?? null,
    dataDir,
  });

  function assertNotEnding(): void {
    if (isEnding) throw new QelError('QEL_ENDING', `${APP_PRODUCT_NAME} is closing. Start it again.`);
  }

  function assertAvailable(allowPendingRecovery = false): void {
    assertNotEnding();
    assertNoPendingRestore(dataDir);
    assertNoUnfinishedReset(dataDir);
    if (!allowPendingRecovery) recoveryHold.assertDatabaseAccess();
    assertWorkspaceDatabaseAccess(dataDir);
  }

  /** The first start makes one, after the database. */
  const hasEvidenceRoot = (): boolean => existsSync(dataDir) && findEvidenceRoots(dataDir).length > 0;

  function open({ replacesDamaged = false } = {}): QelDb {
    const openDatabase = () => openManagedCaseDatabase({ dataDir, dbPath });
    // A damaged database is missing on purpose, and an administrator has read why.
    const isMissing = !replacesDamaged && !isDatabaseThere(dbPath);
    // Looks again: meanwhile, another user's first start may have made both.
    const isLost = isMissing && hasEvidenceRoot() && !isDatabaseThere(dbPath);
    if (isLost) beginReplacement(dataDir, openDatabase);
    else if (!current?.db.open && !systemLog?.db.open) setForeignJournalsAside(dataDir);
    const db = openQelDb({ dbPath, openDatabase });
    beginAfterEarlierOriginals(dataDir, db);
    if (isLost) noteLostDatabase(db);
    tellOfReplacement(dataDir, db);
    return db;
  }

  function close(): void {
    endReading();
    current?.db.close();
    current = undefined;
  }

  /** Once for each opening, and again while there is something left: it reads all that a case refers to. */
  function reconcilePurges({ db }: QelDb): void {
    if (performance.now() < nextReconciliation) return;
    const outcome = reconcileCasePurgeJournals({
      journalDir: purgeJournalFolder(dataDir),
      db,
      evaluateOwner: evaluateWorkspaceProcessRecord,
    });
    const { cleaned, restored, active, unresolved } = outcome;
    const isLeft = active > 0 || unresolved.length > 0;
    nextReconciliation = isLeft ? performance.now() + RECONCILIATION_INTERVAL_MS : Number.POSITIVE_INFINITY;
    if (isLeft || cleaned || restored) log.info('Case purge journal reconciliation completed.', outcome);
  }

  return Object.freeze({
    dbPath,
    assertNotEnding,
    getDbRef: () => current,

    ensureDb({ allowPendingRecovery, replacesDamaged } = {}) {
      assertFileJobResource();
      assertAvailable(allowPendingRecovery);
      if (!current) {
        current = open({ replacesDamaged });
        areEvidenceJournalsReconciled = false;
        nextReconciliation = 0;
        log.info('Main database ready.', { dbPath });
      }
      bindFileJobResource(getCurrent(), getCurrent);
      if (!areEvidenceJournalsReconciled) reconcileEvidenceJournals(current, dataDir);
      areEvidenceJournalsReconciled = true;
      reconcilePurges(current);
      return current;
    },

    openSystemLogDb() {
      assertAvailable();
      systemLog = open();
      return systemLog;
    },

    closeLiveCaseDb({ strict = false, resourceReplacement = false } = {}) {
      const handOver = resourceReplacement && prepareFileJobResourceReplacement({ dataDir, getCurrent });
      endReading();
      const result = closeLiveCaseDbHandles(current?.db, closeSystemLogDb);
      if (result.caseDbClosed) current = undefined;
      if (handOver && !current) handOver();
      if (strict && !result.ok) throw closeFailed(result);
      return result;
    },

    closeAndResetDbRef({ strict = false } = {}) {
      const failures: unknown[] = [];
      for (const step of [closeSystemLogDb, close]) {
        try {
          step();
        } catch (error) {
          failures.push(error);
        }
      }
      if (strict && failures.length) throw failures[0];
    },

    lookForInterruptedPurges() {
      nextReconciliation = 0;
    },

    beforeClose: (end) => void readers.push(end),

    closeDb() {
      isEnding = true;
      close();
    },
  } satisfies CaseDatabase);
}
