import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { logFor } from '../utils/rolling-log.ts';
import { prepareCaseDatabase } from './case-database.ts';
import { createLegacyEntities } from './cases/legacy-entities.ts';
import type { Statements } from './prepared-statements.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';
import type { CaseUnit } from './unit-of-work.ts';

const log = logFor('db');

/** A repository joins the open database with its line here; its operations keep their own names. */
const createRepositories = (unit: CaseUnit) => ({
  ...createLegacyEntities(unit),
});

type Repositories = ReturnType<typeof createRepositories>;
type SharedOperations = Pick<
  CaseUnit,
  'assertCaseMutable' | 'runImmediateTransaction' | 'addLog' | 'addLogOnce'
>;

/** One open case database: its statements and every repository's operations. Whoever holds it closes `db`. */
export interface QelDb extends Statements, Repositories, SharedOperations {
  readonly db: Database;
  readonly dbPath: string;
  getPackageVersionIntegrityStatus(): PackageVersionIntegrityStatus;
}

export interface PackageVersionIntegrityStatus {
  readonly ok: boolean;
  readonly indexInstalled: boolean;
  /** How many package versions exist more than once in their case. */
  readonly duplicateGroupCount: number;
}

export interface OpenQelDbOptions {
  readonly dbPath: string;
  /** Opens the file, with its passphrase where it has one. */
  readonly openDatabase?: (dbPath: string) => Database;
}

/** Opens a case database and brings it up to date, or creates it. */
export function openQelDb({ dbPath, openDatabase = openSqliteDatabase }: OpenQelDbOptions): QelDb {
  mkdirSync(dirname(dbPath), { recursive: true });
  log.info('Opening SQLite database.', { dbPath });
  const db = openDatabase(dbPath);
  try {
    const { unit, packageVersions } = prepareCaseDatabase(db);
    const { statements, assertCaseMutable, runImmediateTransaction, addLog, addLogOnce } = unit;
    const qelDb = Object.freeze({
      db,
      dbPath,
      ...statements,
      assertCaseMutable,
      runImmediateTransaction,
      addLog,
      addLogOnce,
      ...createRepositories(unit),
      getPackageVersionIntegrityStatus: () => ({
        ok: packageVersions.ok,
        indexInstalled: packageVersions.indexInstalled,
        duplicateGroupCount: packageVersions.duplicateGroups.length,
      }),
    });
    log.info('SQLite database initialized.', { dbPath });
    return qelDb;
  } catch (error) {
    db.close(); // An open file could be neither moved aside nor restored.
    throw error;
  }
}
