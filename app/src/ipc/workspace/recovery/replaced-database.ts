/**
 * SQLite writes every journal that it finds beside a database into it. The log of an empty database, which had taken a
 * missing one's place and was killed, would so destroy the missing one when that is put back. What stands on disk:
 *
 * 1. The database is missing. Journals that it has left are copied to `_corrupt_db`, since SQLite deletes them next.
 * 2. An empty one lies there. Its first page has an identity, and it has no log yet. The next start begins here again.
 * 3. A small file beside it names it. As long as that database lies there, its log stays. Each opening puts the first page
 *    into the log, which so tells whose it is.
 * 4. Another database lies there. Journals that surely belong to the named one are moved to `_corrupt_db`, while no other
 *    host runs. The next opening goes on after a crash; the small file goes last.
 *
 * Without the small file, nothing ever happens to a journal. Whatever else puts another database there removes it first: a
 * restore, a reset, a change of the encryption, the quarantine of a damaged database. Earlier versions leave it behind, but
 * the journals of their database don't belong to the named one, and stay.
 */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { IDENTITY_BYTES, identityOf } from '../../../db/first-page.ts';
import { isJournalOf } from '../../../db/journal-owner.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import { readStart } from '../../../db/read-start.ts';
import { identifyNewDatabase, logFirstPage } from '../../../db/sqlite-driver.ts';
import { codeOf } from '../../../shared/errors.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { readJson, removeFileSync, writeJsonAtomically } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { getRuntimeCaseDbPassphrase } from '../encryption/runtime-passphrase.ts';
import { readCaseDbSecurityConfig } from '../encryption/security-config.ts';
import { copyFlushed } from '../encryption/snapshot-files.ts';
import { maintenanceActive } from '../maintenance-lock.ts';
import { CASE_DB, REPLACEMENT } from '../workspace-folders.ts';
import { doAloneInWorkspace } from '../workspace-maintenance-coordinator.ts';
import { createCorruptDbRecords } from './corrupt-db-records.ts';
import { noteLostDatabase } from './restore-notes.ts';
import { setFilesAside } from './set-files-aside.ts';

const log = logFor('ipc');

const LOG = `${CASE_DB}-wal`;
const JOURNALS = [LOG, `${CASE_DB}-journal`];
/** A plain database that never got an id. */
const NO_ID = '00000000';
/** A file of one page holds no table. */
const PAGE_BYTES = 4096;

interface Replacement {
  /** The identity of the database that has taken a missing one's place; '' if the file is missing or can't be read. */
  readonly database: string;
  /** Until that database holds the note that tells its users. */
  readonly isNew?: boolean;
  /** Where journals of the missing database are kept, until that note tells it. */
  readonly leftIn?: string;
  /** Where journals of the replacement have been set aside, until the system log tells it. */
  readonly asideIn?: string;
}

const fileOf = (dataDir: string): string => join(dataDir, REPLACEMENT);

function readReplacement(dataDir: string): Replacement {
  const stored = readRecord(readJson(fileOf(dataDir)));
  const { database, isNew, leftIn, asideIn } = stored;
  return {
    database: readText(database),
    isNew: isNew === true,
    leftIn: readText(leftIn),
    asideIn: readText(asideIn),
  };
}

/** Nobody is kept out because it fails. */
function writeReplacement(dataDir: string, replacement: Replacement): void {
  try {
    writeJsonAtomically(fileOf(dataDir), replacement);
  } catch (error) {
    log.warn('The name of a replaced database could not be written.', error);
  }
}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** Whether a database lies there. The beginning of one may have been interrupted before it had any table. */
export const isDatabaseThere = (dbPath: string): boolean =>
  existsSync(dbPath) && (sizeOf(dbPath) > PAGE_BYTES || sizeOf(`${dbPath}-wal`) > 0);

const listJournals = (dataDir: string): string[] =>
  JOURNALS.filter((name) => sizeOf(join(dataDir, name)) > 0);

const newFolderAside = (dataDir: string): string =>
  createCorruptDbRecords(dataDir).newQuarantineDir(isoNow());

const LEFT_BY_MISSING =
  'The case database was missing, and this log holds its last changes. Put it beside the database only before QEL is started with that again. Later, it would destroy what has been entered since.';
const OF_REPLACEMENT =
  'The missing case database was put back. These files belong to the empty one that had taken its place.';

/**
 * Begins the empty database that takes a missing one's place. One that can't be named has no protection, but does no other
 * harm. Another host may be doing the same.
 */
export function beginReplacement(dataDir: string, openDatabase: () => Database): void {
  if (readCaseDbSecurityConfig(dataDir).enabled && getRuntimeCaseDbPassphrase() === null) return; // None can open yet.
  const dbPath = join(dataDir, CASE_DB);
  const left = existsSync(dbPath) ? [] : listJournals(dataDir);
  const leftIn = left.length ? newFolderAside(dataDir) : (readReplacement(dataDir).leftIn ?? '');
  if (left.length)
    setFilesAside({ dataDir, folder: leftIn, names: left, reason: LEFT_BY_MISSING, take: copyFlushed });
  try {
    const db = openDatabase();
    try {
      identifyNewDatabase(db);
    } finally {
      db.close();
    }
    const database = identityOf(readStart(dbPath, IDENTITY_BYTES));
    if (database && database !== NO_ID) writeReplacement(dataDir, { database, isNew: true, leftIn });
  } catch (error) {
    log.warn('The database that replaces a missing one could not be named.', error);
  }
}

/**
 * Call it before anything opens the database or tries a passphrase on it, while this process has it closed: on Linux,
 * reading the file would end SQLite's locks on it.
 */
export function setForeignJournalsAside(dataDir: string): void {
  const { database, asideIn } = readReplacement(dataDir);
  if (!database) return;
  const dbPath = join(dataDir, CASE_DB);
  const lying = existsSync(dbPath) ? identityOf(readStart(dbPath, IDENTITY_BYTES)) : null;
  if (!lying || lying === database) return;
  const listForeign = () =>
    listJournals(dataDir).filter((name) => isJournalOf(database, join(dataDir, name), dbPath));
  if (!listForeign().length) {
    if (!asideIn) forgetReplacement(dataDir);
    return;
  }
  whileAlone(dataDir, () => {
    const foreign = listForeign(); // Another host may have been faster, and the log may be a new one.
    if (!foreign.length) return;
    const folder = newFolderAside(dataDir);
    writeReplacement(dataDir, { database, asideIn: folder });
    const index = foreign.includes(LOG) && existsSync(`${dbPath}-shm`) ? [`${CASE_DB}-shm`] : [];
    setFilesAside({ dataDir, folder, names: [...foreign, ...index], reason: OF_REPLACEMENT });
  });
}

/** Nobody is kept out because it fails: the next opening tries again. */
function forgetReplacement(dataDir: string): void {
  try {
    removeFileSync(fileOf(dataDir));
  } catch (error) {
    log.warn('The name of a replaced database could not be removed.', error);
  }
}

/** A host that still has the replaced database open would go on writing to its log. */
function whileAlone(dataDir: string, work: () => void): void {
  try {
    doAloneInWorkspace(dataDir, 'setting a foreign log aside', work);
  } catch (error) {
    if (codeOf(error) !== 'QEL_WORKSPACE_IN_USE') throw error;
    // This code lets the rows about sign-ins wait.
    throw maintenanceActive(PUT_BACK, { dataDir });
  }
}

const PUT_BACK =
  'The missing case database was put back beside the log of the one that had taken its place. Close QEL for every other user and on every other computer, then sign in again.';

/**
 * Call it once the database is open. Tells its users that it replaces a missing one, and of journals set aside. What fails is
 * left to the next opening.
 */
export function tellOfReplacement(dataDir: string, db: Pick<QelDb, 'db' | 'setMeta' | 'addLogOnce'>): void {
  const { database, isNew, leftIn, asideIn } = readReplacement(dataDir);
  if (!database) return;
  try {
    logFirstPage(db.db);
    if (isNew) noteLostDatabase(db, leftIn);
    if (asideIn) {
      const message = `The log of the empty database that had replaced this one was set aside in ${asideIn}`;
      db.addLogOnce({ level: 'Warning', category: 'System', message, meta: { folder: asideIn } });
    }
    if (isNew) writeReplacement(dataDir, { database });
    else if (asideIn) forgetReplacement(dataDir);
  } catch (error) {
    log.warn('What is to be told of a replaced database is left to the next opening.', error);
  }
}
