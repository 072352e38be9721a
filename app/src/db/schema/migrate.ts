import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isoNow } from '../../shared/values/time.ts';
import { ADDED_COLUMNS } from './added-columns.ts';
import { BACKFILLS, type Step } from './backfills.ts';
import { DEFAULT_SETTINGS } from './default-settings.ts';
import { INDEXES, UNIQUE_INDEX } from './indexes.ts';
import { OFFERED_DEFAULTS, RENEWALS } from './stored-taxonomies.ts';
import { TABLES } from './tables.ts';

/** Each stage is one transaction. Later stages rely on what earlier ones have made. */
const STAGES: readonly (readonly Step[])[] = [
  [createTables],
  [rebuildSettings],
  [addColumns, ...BACKFILLS],
  [createIndexes],
  [seedSettings, renewTaxonomies],
];

/**
 * Migrates a case database to the current schema, or creates it in an empty file. No version is stored: each step
 * inspects the database, and an up-to-date one is only read. The connection needs `qel_purge_authorized`, because
 * some steps fire integrity triggers.
 */
export function migrateDatabase(db: Database): void {
  for (const steps of STAGES) {
    if (!steps.some((step) => step(db))) continue;
    // Each step checks again under the write lock: another session may have done the work meanwhile.
    db.transaction(() => {
      for (const step of steps) step(db)?.();
    }).immediate();
  }
}

const namesOf = (db: Database, type: 'table' | 'index'): Set<unknown> =>
  new Set(db.prepare('SELECT name FROM sqlite_master WHERE type = ?').pluck().all(type));

function createTables(db: Database) {
  const present = namesOf(db, 'table');
  const missing = Object.entries(TABLES).filter(([name]) => !present.has(name));
  if (!missing.length) return;
  return () => {
    for (const [name, columns] of missing) db.exec(`CREATE TABLE ${name} (${columns})`);
  };
}

/** Earlier versions declared `updated_at` in ways that break later writes, or not at all. */
function rebuildSettings(db: Database) {
  const declared = db
    .prepare("SELECT sql FROM sqlite_master WHERE name = 'settings'")
    .pluck()
    .get() as string;
  if (declared.endsWith(`(${TABLES.settings})`)) return;
  return () => {
    const hasTime = db.prepare("SELECT 1 FROM pragma_table_info('settings') WHERE name = 'updated_at'").get();
    const time = hasTime ? 'coalesce(updated_at, :now)' : "'1970-01-01T00:00:00.000Z'";
    db.exec(`CREATE TABLE settings_new (${TABLES.settings})`);
    db.prepare(`INSERT OR REPLACE INTO settings_new SELECT key, value, ${time} FROM settings`).run(
      hasTime ? { now: isoNow() } : {},
    );
    db.exec('DROP TABLE settings; ALTER TABLE settings_new RENAME TO settings');
  };
}

function addColumns(db: Database) {
  const present = new Set(
    db
      .prepare(`
        SELECT tables.name || '.' || columns.name
        FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
        WHERE tables.type = 'table'`)
      .pluck()
      .all(),
  );
  const missing = Object.entries(ADDED_COLUMNS).flatMap(([table, columns]) =>
    columns
      .trim()
      .split(/\n\s*/)
      .filter((column) => !present.has(`${table}.${column.split(' ', 1)[0]}`))
      .map((column) => `ALTER TABLE ${table} ADD COLUMN ${column}`),
  );
  if (!missing.length) return;
  return () => db.exec(missing.join(';\n'));
}

function createIndexes(db: Database) {
  const present = namesOf(db, 'index');
  const missing = Object.entries(INDEXES).filter(([name]) => !present.has(name));
  if (!missing.length) return;
  return () => {
    for (const [name, columns] of missing) {
      const unique = name === UNIQUE_INDEX ? 'UNIQUE' : '';
      try {
        db.exec(`CREATE ${unique} INDEX ${name} ON ${columns}`);
      } catch (error) {
        // Tables of earlier versions may hold duplicates. Work goes on without the index, and the next open tries again.
        if (!db.inTransaction) throw error;
      }
    }
  };
}

function seedSettings(db: Database) {
  const present = new Set(db.prepare('SELECT key FROM settings').pluck().all());
  const missing = Object.entries(DEFAULT_SETTINGS).filter(([key]) => !present.has(key));
  if (!missing.length) return;
  return () => {
    const insert = db.prepare('INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)');
    for (const [key, value] of missing) insert.run(key, JSON.stringify(value), isoNow());
  };
}

const SELECT_OFFERED = "SELECT value FROM meta WHERE key = 'offered_defaults'";

/** Remembers which defaults the lists have had, so that those an administrator deletes stay deleted. */
function renewTaxonomies(db: Database) {
  const offered = new Set(parseList(db.prepare<[], string | null>(SELECT_OFFERED).pluck().get()));
  const read = db.prepare<[string], string | null>('SELECT value FROM settings WHERE key = ?').pluck();
  const renewed = Object.entries(RENEWALS).flatMap(([key, renew]) => {
    const stored = parseList(read.get(key));
    const current = stored && renew(stored, offered);
    return current === stored ? [] : [{ key, value: JSON.stringify(current) }];
  });
  const isAllOffered = OFFERED_DEFAULTS.every((one) => offered.has(one));
  if (!renewed.length && isAllOffered) return;
  return () => {
    const update = db.prepare('UPDATE settings SET value = :value, updated_at = :now WHERE key = :key');
    for (const setting of renewed) update.run({ ...setting, now: isoNow() });
    db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES ('offered_defaults', ?)").run(
      JSON.stringify([...new Set([...offered, ...OFFERED_DEFAULTS])]),
    );
  };
}

/** Returns the stored list, or undefined for any other value, which is then left alone. */
function parseList(json: string | null | undefined): readonly unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(json || '[]');
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
