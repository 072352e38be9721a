/**
 * Rebuilds the case database of an archive. The file itself is never used: its rows are copied into a new database of
 * the current schema, so that an older backup arrives migrated, and one that breaks a rule is refused.
 */
import { constants, copyFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  createPurgeAuthorization,
  installForensicIntegrityTriggers,
} from '../../forensic-integrity-triggers.ts';
import { openQelDb } from '../../qel-db.ts';
import { clearLegacyLocks } from '../../schema/backfills.ts';
import { forceDeleteJournalMode, openSqliteDatabase } from '../../sqlite-driver.ts';
import { validateManagedCaseIdentities } from './case-identities.ts';
import { raiseSequences } from './keep-numbers.ts';
import { type BackupSourceCounts, countSourceRows } from './row-counts.ts';
import {
  distrustSchema,
  listPlainTables,
  openUntrustedDatabase,
  requireTables,
} from './untrusted-database.ts';

/** The case database of an extracted archive, with the journal files that the archive had. */
export interface BackupDatabaseFiles {
  readonly extractedDb: string;
  readonly extractedWal: string | null;
  readonly extractedShm: string | null;
  /** The restore's private folder, which it removes at its end. */
  readonly tempDir: string;
  /** Null when the backup isn't encrypted. */
  readonly sourcePassphrase: string | null;
  /** Encrypts the rebuilt database, which is plain otherwise. */
  readonly rebuiltKey?: string | null;
  /** The version that made the backup, if it is newer than this one. Its data must then fit into this schema. */
  readonly newerVersion?: string | null;
}

export interface BackupDatabaseValidation {
  /** The rebuilt database. It has no journal beside it. */
  readonly normalizedDb: string;
  readonly sourceCounts: BackupSourceCounts;
}

export function validateAndNormalizeBackupDatabase({
  extractedDb,
  extractedWal,
  extractedShm,
  tempDir,
  sourcePassphrase,
  rebuiltKey: key = null,
  newerVersion = null,
}: BackupDatabaseFiles): BackupDatabaseValidation {
  if (extractedShm && !extractedWal) {
    throw new Error('Backup contains qel.sqlite-shm without its required WAL file.');
  }
  const folder = join(tempDir, '__db_probe');
  mkdirSync(folder);
  const source = join(folder, 'qel.sqlite');
  copyFileSync(extractedDb, source, constants.COPYFILE_FICLONE);
  if (extractedWal) copyFileSync(extractedWal, `${source}-wal`); // SQLite makes the -shm file from it.

  const sourceCounts = checkSource(source, sourcePassphrase);
  const normalizedDb = join(folder, 'qel.normalized.sqlite');
  const openDatabase = (path: string) => openSqliteDatabase(path, { key });
  openQelDb({ dbPath: normalizedDb, openDatabase }).db.close();
  withDatabase(openDatabase(normalizedDb), (db) => {
    copyRows(db, source, { key: sourcePassphrase, newerVersion });
    enforceRules(db);
  });
  // Opens it as the application does, which creates the indexes and missing settings and moves legacy lists.
  const rebuilt = openQelDb({ dbPath: normalizedDb, openDatabase });
  withDatabase(rebuilt.db, (db) => {
    rebuilt.bootstrap();
    forceDeleteJournalMode(db);
  });
  return { normalizedDb, sourceCounts };
}

const checkSource = (path: string, key: string | null): BackupSourceCounts =>
  withDatabase(openUntrustedDatabase(path, { key }), (db) => {
    const present = listPlainTables(db);
    requireTables(present, ['settings', 'cases', 'evidence'], 'Backup database');
    validateManagedCaseIdentities(db);
    return countSourceRows(db, present);
  });

/**
 * Copies all rows within SQLite. Triggers and indexes are dropped first: the audit log's triggers would refuse its own
 * rows, and older databases may hold duplicates that the application opens without the unique index.
 */
function copyRows(
  db: Database,
  source: string,
  { key, newerVersion }: { readonly key: string | null; readonly newerVersion: string | null },
): void {
  distrustSchema(db);
  db.pragma('foreign_keys = OFF');
  // After a crash the file is thrown away.
  db.pragma('journal_mode = MEMORY');
  db.pragma('synchronous = OFF');
  db.prepare('ATTACH ? AS backup KEY ?').run(source, key ?? '');
  if (newerVersion && hasUnknownData(db)) {
    throw new Error(
      `This backup needs QEL ${newerVersion} or later. This version would lose some of its data. No live data was changed.`,
    );
  }
  db.transaction(() => {
    const removable = db
      .prepare<[], string>(`
        SELECT 'DROP ' || type || ' ' || name FROM main.sqlite_master
        WHERE type IN ('trigger', 'index') AND sql IS NOT NULL`)
      .pluck();
    for (const drop of removable.all()) db.exec(drop);
    const present = listPlainTables(db, 'backup');
    for (const table of listPlainTables(db)) {
      if (present.has(table) && !table.startsWith('sqlite_')) copyTable(db, table);
    }
    if (present.has('sqlite_sequence')) normalizeAutoincrementSequences(db);
  })();
  db.exec('DETACH backup');
}

interface Column {
  readonly name: string;
  readonly notnull: 0 | 1;
  /** The SQL of the default value. */
  readonly dflt_value: string | null;
}

/** Generated columns are not listed, so none is ever computed. */
const listColumns = (db: Database, schema: string, table: string) =>
  db.pragma(`${schema}.table_info(${quoteName(table)})`) as Column[];

const quoteName = (name: string): string => `"${name.replaceAll('"', '""')}"`;

/** Whether the backup has rows in tables, or values in columns, that this schema lacks. */
function hasUnknownData(db: Database): boolean {
  const known = listPlainTables(db);
  return [...listPlainTables(db, 'backup')].some((table) => {
    if (table.startsWith('sqlite_')) return false;
    const own = new Set(known.has(table) ? listColumns(db, 'main', table).map(({ name }) => name) : []);
    const unknown = listColumns(db, 'backup', table).filter(({ name }) => !own.has(name));
    const holdsData = known.has(table) ? unknown.map(differsFromDefault).join(' OR ') : 'TRUE';
    if (!holdsData) return false;
    return db
      .prepare(`SELECT 1 FROM backup.${quoteName(table)} NOT INDEXED WHERE ${holdsData} LIMIT 1`)
      .get();
  });
}

/** Only a literal default is compared: any other would run an expression of the file. */
function differsFromDefault({ name, dflt_value: given }: Column): string {
  const value = given && /^(-?\d+|'([^']|'')*')$/.test(given) ? given : 'NULL';
  return `${quoteName(name)} IS NOT NULL AND ${quoteName(name)} IS NOT ${value}`;
}

/** Copies the columns that both sides know. A default replaces NULL where the column must have a value. */
function copyTable(db: Database, table: string): void {
  const given = new Set(listColumns(db, 'backup', table).map(({ name }) => name));
  const shared = listColumns(db, 'main', table).filter(({ name }) => given.has(name));
  if (!shared.length) return;
  const values = shared.map(({ name, notnull, dflt_value }) =>
    notnull && dflt_value !== null ? `coalesce(given."${name}", ${dflt_value})` : `given."${name}"`,
  );
  db.exec(`
    DELETE FROM main.${table};
    INSERT INTO main.${table} (${shared.map(({ name }) => `"${name}"`)})
    SELECT ${values} FROM backup.${table} AS given NOT INDEXED`);
}

function normalizeAutoincrementSequences(db: Database): void {
  raiseSequences(db, 'backup');
  const full = db
    .prepare('SELECT name FROM main.sqlite_sequence WHERE seq > ?')
    .pluck()
    .get(Number.MAX_SAFE_INTEGER);
  if (full) throw new Error(`Backup database leaves no number for new rows of ${full}.`);
}

/** Applies the rules that the copied rows have bypassed. */
function enforceRules(db: Database): void {
  db.pragma('trusted_schema = ON'); // From here on, only our own schema is open.
  createPurgeAuthorization(db);
  db.transaction(() => {
    clearLegacyLocks(db)?.();
    installForensicIntegrityTriggers(db);
    // Written once more, map states are judged by the triggers.
    for (const table of ['case_map_state', 'case_map_workspace_state'])
      db.exec(`UPDATE ${table} SET case_id = case_id`);
  })();
  const [dangling] = db.pragma('foreign_key_check') as { readonly table: string | null }[];
  if (dangling) {
    throw new Error(`Backup rebuild failed foreign key check at ${dangling.table ?? 'unknown table'}`);
  }
}

function withDatabase<Result>(db: Database, work: (db: Database) => Result): Result {
  try {
    return work(db);
  } finally {
    db.close();
  }
}
