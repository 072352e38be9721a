/*
 * Sets up an open connection in a fixed order and returns the unit of work for it. Search support
 * and purge authorization go on first, then the schema is migrated, and only then come the version
 * check, the triggers and the prepared statements, which build on the migrated tables.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { logFor } from '../utils/rolling-log.ts';
import { createPurgeAuthorization, installForensicIntegrityTriggers } from './forensic-integrity-triggers.ts';
import { installPackageVersionIntegrity, type PackageVersionIntegrity } from './package-version-integrity.ts';
import { prepareStatements } from './prepared-statements.ts';
import { migrateDatabase } from './schema/migrate.ts';
import { addUnicodeSearch } from './search/unicode-search.ts';
import { prepareConnection } from './sqlite-driver.ts';
import { type CaseUnit, createCaseUnit } from './unit-of-work.ts';

const log = logFor('db');

interface CaseDatabase {
  readonly unit: CaseUnit;
  readonly packageVersions: PackageVersionIntegrity;
}

/** Prepares an open connection for the repositories: migrates the schema and installs the integrity triggers. */
export function prepareCaseDatabase(db: Database): CaseDatabase {
  addUnicodeSearch(db);
  // Before the migration, whose writes fire triggers that call `qel_purge_authorized`.
  const purge = createPurgeAuthorization(db);
  prepareConnection(db);
  migrateDatabase(db);

  const packageVersions = installPackageVersionIntegrity(db);
  // Duplicates don't stop the opening: they are logged, and the caller gets the result as
  // `packageVersions`.
  if (!packageVersions.ok) log.error('Duplicate package versions require support review.', packageVersions);
  const triggers = installForensicIntegrityTriggers(db);
  if (triggers.installed) log.info('Forensic integrity triggers installed.', triggers);

  // Statements come last because better-sqlite3 compiles them at once and throws if a table or
  // column is missing.
  return { unit: createCaseUnit(db, prepareStatements(db), purge), packageVersions };
}
