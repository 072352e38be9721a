import { createHash } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';

/** What belongs to a process, to a folder or to earlier restores, and not to the cases. */
const NOT_CONTENT =
  /^(\.qel-coordination|db_snapshot|logs|qel(-auth)?\.sqlite|qel-restore-notes)|(^|\/)(\.qel-managed|\..*\.tmp)$/;

/** A workspace that was copied or restored still names its former folder here and there. */
const DATA_FOLDER = /(?<=")[^"]*[/\\]qel-data(?=[/"\\])/g;

interface WorkspaceState {
  /** Each file's hash, by its path in the data folder. */
  readonly files: Readonly<Record<string, string>>;
  /** The rows of every table, with paths that count from the data folder. */
  readonly rows: Readonly<Record<string, readonly unknown[]>>;
}

/** Everything that a backup must carry. The databases may be in use. */
export function readWorkspace(dataDir: string, key?: string): WorkspaceState {
  const files: Record<string, string> = {};
  for (const entry of readdirSync(dataDir, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(dataDir, path).replaceAll('\\', '/');
    if (!entry.isFile() || NOT_CONTENT.test(name)) continue;
    if (lstatSync(path).nlink > 1) throw new Error(`Two names for one file: ${name}`);
    files[name] = createHash('sha256').update(readFileSync(path)).digest('hex');
  }
  return { files: sorted(files), rows: readRows(dataDir, key) };
}

function readRows(dataDir: string, key?: string): WorkspaceState['rows'] {
  const file = join(dataDir, 'qel.sqlite');
  if (!existsSync(file)) return {};
  const db = new Database(file, { readonly: true });
  try {
    if (key) db.pragma(`key = '${key}'`);
    const tables = db
      .prepare(
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
      )
      .pluck()
      .all() as string[];
    return Object.fromEntries(
      tables.map((name) => {
        const rows = db.prepare(`SELECT * FROM ${name}`).all();
        return [name, JSON.parse(JSON.stringify(rows).replaceAll(DATA_FOLDER, ''))];
      }),
    );
  } finally {
    db.close();
  }
}

const sorted = <Value>(record: Readonly<Record<string, Value>>): Record<string, Value> =>
  Object.fromEntries(Object.entries(record).sort(([one], [other]) => (one < other ? -1 : 1)));
