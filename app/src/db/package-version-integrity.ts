/*
 * Puts a unique index on case and version of the packages table, unless rows already break it. The
 * installer looks for the index by name; if it's missing, it searches for duplicates and creates
 * the index only when there are none. The returned status carries the groups that stand in the
 * way.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';

export const PACKAGE_VERSION_INDEX = 'idx_packages_case_version_unique';

export interface DuplicatePackageVersion {
  readonly caseId: number;
  readonly version: number;
  readonly count: number;
}

export interface PackageVersionIntegrity {
  readonly ok: boolean;
  readonly indexInstalled: boolean;
  readonly duplicateGroups: readonly DuplicatePackageVersion[];
}

/**
 * Null versions are left out because they may repeat in a unique index. Three rows with version 3
 * in case 1 give one group with count 3.
 */
export const findDuplicatePackageVersions = (db: Database): DuplicatePackageVersion[] =>
  db
    .prepare<[], DuplicatePackageVersion>(`
      SELECT case_id AS caseId, version, count(*) AS count FROM packages WHERE version IS NOT NULL
      GROUP BY case_id, version HAVING count(*) > 1 ORDER BY case_id, version`)
    .all();

/**
 * Lets the engine refuse a second package with a case's version number. A database that already holds
 * such a pair opens without the guard, and the pair is reported.
 */
export function installPackageVersionIntegrity(db: Database): PackageVersionIntegrity {
  const isInstalled = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'index' AND name = ?");
  const install = (): PackageVersionIntegrity => {
    const duplicateGroups = findDuplicatePackageVersions(db);
    const ok = !duplicateGroups.length;
    if (ok)
      db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS ${PACKAGE_VERSION_INDEX} ON packages (case_id, version)`);
    return { ok, indexInstalled: ok, duplicateGroups };
  };
  // An existing index already rules out duplicates, so no search or write lock is needed.
  if (isInstalled.get(PACKAGE_VERSION_INDEX)) return { ok: true, indexInstalled: true, duplicateGroups: [] };
  // Immediate takes the write lock before the search, so no other connection can add a duplicate
  // between the search and the creation of the index.
  return db.transaction(install).immediate();
}
