/*
 * Opens a case database file and builds the object through which its holder works with it.
 * openQelDb makes the folder, opens the connection and has it prepared, which yields a unit with
 * the transaction, audit and guard functions. createRepositories hands this unit to the
 * repositories and merges their operations into one object. That object is merged with chosen
 * functions of the unit and frozen. If a step after opening fails, the connection is closed and
 * the error is passed on.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { purgeCasePlaybackCache } from '../utils/playback-cache.ts';
import { logFor } from '../utils/rolling-log.ts';
import { createCustodyObservations } from './backup/readiness/custody-observation.ts';
import { prepareCaseDatabase } from './case-database.ts';
import { createCaseEntities } from './cases/case-entities.ts';
import { createCaseGuards } from './cases/case-guards.ts';
import { createCaseLifecycle } from './cases/case-lifecycle.ts';
import { createCaseNumbers } from './cases/case-number.ts';
import { createCaseRepository } from './cases/case-repository.ts';
import { createCaseTags } from './cases/case-tags.ts';
import { createEntityPhotos } from './cases/entity-photos.ts';
import { createLegacyEntities } from './cases/legacy-entities.ts';
import { createCasePurge } from './cases/purge/case-purge.ts';
import { createRetentionSweep } from './cases/retention-sweep.ts';
import { createChangeStamp } from './change-stamp.ts';
import { createCustodyMediaRepository } from './custody/custody-media-repository.ts';
import { createCustodyReportRows } from './custody/custody-report-row.ts';
import { createEvidenceCustodyRepository } from './evidence/evidence-custody-repository.ts';
import { createPackageSearchRepository } from './evidence/package-search-repository.ts';
import { createGraphLinks } from './graph/graph-links.ts';
import { createGraphRepository } from './graph/graph-repository.ts';
import { createIntakeTransaction } from './intake-transaction.ts';
import { createMapRepository } from './maps/map-repository.ts';
import { mergeMembers } from './merge-members.ts';
import { createOriginalAssociations } from './outputs/original-associations.ts';
import { createCaseIdentityReader } from './packages/case-identity.ts';
import { createPackagePaths } from './packages/package-paths.ts';
import { createReconRepository } from './recon/recon-repository.ts';
import { createCaseUsage } from './settings/case-usage.ts';
import { createSettings } from './settings/settings.ts';
import { createSharedSettings } from './settings/shared-settings.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';
import { createStatementRepository } from './statements/statement-repository.ts';
import type { CaseUnit } from './unit-of-work.ts';
import type { AuditLog } from './workstream/audit-log.ts';
import { createCaseTimeline } from './workstream/case-timeline.ts';
import { createComments } from './workstream/comments.ts';
import { createEndedWork } from './workstream/ended-work.ts';
import { createFindings } from './workstream/findings.ts';
import { createSystemLog } from './workstream/system-log.ts';
import { createTasks } from './workstream/tasks.ts';

const log = logFor('db');

/** Add a repository with one line here. Its operations become members of `QelDb` under their own names. */
export const createRepositories = (unit: CaseUnit) => {
  // Some repositories are built from others, so the order of these lines matters: settings take
  // the case numbers, the lifecycle and the ended work take the settings, and the purge takes the
  // settings and the ended work.
  const caseNumbers = createCaseNumbers(unit);
  const settings = createSettings(unit, caseNumbers);
  // Clearing the playback cache isn't an operation of a repository, so it's handed in beside the
  // settings.
  const lifecycle = createCaseLifecycle(unit, { ...settings, purgeCasePlaybackCache });
  const endedWork = createEndedWork(settings);
  const purge = createCasePurge(unit, { ...settings, ...endedWork, purgeCasePlaybackCache });
  // Used twice below: as a member of the merge, and as the source of the baseline histories that
  // the original associations read.
  const custodyMedia = createCustodyMediaRepository(unit);
  // An operation's name must be unique across all of these, because mergeMembers throws on a
  // repeat. With a plain object spread, the later operation would silently replace the earlier
  // one.
  const repositories = mergeMembers(
    settings,
    createCaseUsage(unit),
    createSharedSettings(unit, { ...settings, ...lifecycle }),
    caseNumbers,
    createLegacyEntities(unit),
    createCaseGuards(unit),
    createChangeStamp(unit),
    createIntakeTransaction(unit),
    createPackagePaths(unit),
    createCaseIdentityReader(unit),
    createCaseTags(unit),
    createCaseEntities(unit),
    createEntityPhotos(unit),
    lifecycle,
    purge,
    createRetentionSweep(unit, { ...lifecycle, ...purge }),
    createEvidenceCustodyRepository(unit),
    custodyMedia,
    createOriginalAssociations(unit, custodyMedia),
    createCustodyReportRows(unit),
    createCustodyObservations(unit),
    createPackageSearchRepository(unit),
    createMapRepository(unit),
    createStatementRepository(unit),
    createReconRepository(unit),
    createTasks(unit),
    createFindings(unit),
    createComments(unit),
    createCaseTimeline(unit),
    createSystemLog(unit),
    endedWork,
    createGraphRepository(unit),
    createGraphLinks(unit),
  );
  // Takes the merged operations of the others as an argument, so it's built after them and can't
  // stand in the list above.
  return mergeMembers(repositories, createCaseRepository(unit, repositories));
};

/**
 * Derived from the function, so an operation that a repository gains appears in QelDb without a
 * second declaration.
 */
type Repositories = ReturnType<typeof createRepositories>;
/**
 * The functions of the unit that a holder of QelDb may call as well. A name added here must also
 * be put in the merge in openQelDb, or the object returned there lacks it.
 */
type SharedOperations = Pick<
  CaseUnit,
  | 'assertCaseMutable'
  | 'getNewestLogId'
  | 'getOthersChanges'
  | 'ownLogRows'
  | 'changedMeanwhile'
  | 'runTransaction'
  | 'runImmediateTransaction'
  | 'runDurableTransaction'
  | 'unaudited'
>;

/** One open case database: every repository's operations, and no raw statement. Whoever holds it closes `db`. */
export interface QelDb extends Repositories, SharedOperations, AuditLog {
  /**
   * The repositories' statements belong to this connection, so their operations stop working once
   * it's closed.
   */
  readonly db: Database;
  readonly dbPath: string;
  getPackageVersionIntegrityStatus(): PackageVersionIntegrityStatus;
}

export interface PackageVersionIntegrityStatus {
  /**
   * False if repeated versions kept the unique index from being created. Opening succeeds even
   * then, so a caller who cares has to ask.
   */
  readonly ok: boolean;
  readonly indexInstalled: boolean;
  /** How many package versions exist more than once in their case. */
  readonly duplicateGroupCount: number;
}

/**
 * A replacement for openDatabase must return an open connection. openQelDb closes it if a later
 * step fails; otherwise that falls to the holder of the result.
 */
export interface OpenQelDbOptions {
  readonly dbPath: string;
  /** Opens the file, with its passphrase where it has one. */
  readonly openDatabase?: (dbPath: string) => Database;
}

/** Opens a case database and brings it up to date, or creates it. */
export function openQelDb({ dbPath, openDatabase = openSqliteDatabase }: OpenQelDbOptions): QelDb {
  // SQLite creates a missing file but not a missing folder. With recursive, a folder that already
  // exists is no error.
  mkdirSync(dirname(dbPath), { recursive: true });
  log.info('Opening SQLite database.', { dbPath });
  // Stands before the try, since there is no connection to close if opening itself fails.
  const db = openDatabase(dbPath);
  try {
    // Has to come before createRepositories: repositories prepare statements as they are created,
    // and these need the current tables and columns.
    const { unit, packageVersions } = prepareCaseDatabase(db);
    // Picked by name, so that the rest of the unit, such as its statements and changeCase, doesn't
    // become part of QelDb.
    const { assertCaseMutable, changedMeanwhile, addLog, addLogOnce } = unit;
    const { getNewestLogId, getOthersChanges, ownLogRows } = unit;
    const { runTransaction, runImmediateTransaction, runDurableTransaction, unaudited } = unit;
    const transactions = { runTransaction, runImmediateTransaction, runDurableTransaction, unaudited };
    // Uses the result obtained at opening, so duplicates that are removed later still count until
    // the next open. It counts groups, not rows: three packages with one version make 1.
    const getPackageVersionIntegrityStatus = () => ({
      ok: packageVersions.ok,
      indexInstalled: packageVersions.indexInstalled,
      duplicateGroupCount: packageVersions.duplicateGroups.length,
    });
    const own = { db, dbPath, getPackageVersionIntegrityStatus };
    // A name that repeats between the unit's functions and the repositories throws here, and the
    // catch below then closes the connection. Freezing keeps one holder from replacing an
    // operation for the others.
    const qelDb = Object.freeze(
      mergeMembers(
        own,
        transactions,
        { assertCaseMutable, changedMeanwhile, addLog, addLogOnce },
        { getNewestLogId, getOthersChanges, ownLogRows },
        createRepositories(unit),
      ),
    );
    log.info('SQLite database initialized.', { dbPath });
    return qelDb;
  } catch (error) {
    db.close(); // On Windows an open file can be neither quarantined nor restored.
    throw error;
  }
}
