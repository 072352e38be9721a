import { mkdirSync, statSync } from 'node:fs';
import { dirname, parse, resolve } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { messageOf, QelError } from '../shared/errors.ts';
import { removeFileSync } from '../utils/files/index.ts';

export interface SqliteSnapshotResult {
  readonly filePath: string;
  readonly sizeBytes: number;
  readonly method: 'vacuum_into';
}

/**
 * Copies an open database as it is at one moment into a file that needs no journal beside it, and replaces
 * what was there. The copy of an encrypted database opens with the same passphrase.
 */
export function createConsistentSqliteSnapshot(db: Database, destination: string): SqliteSnapshotResult {
  if (!db.open) throw new Error('An open SQLite database is required to create a snapshot.');
  const filePath = resolve(destination.trim());
  if (!destination.trim() || filePath === parse(filePath).root) {
    throw new Error('A valid SQLite snapshot destination is required.');
  }
  mkdirSync(dirname(filePath), { recursive: true });
  try {
    removeDatabase(filePath); // A stale journal would be read as part of the copy.
    db.prepare('VACUUM INTO ?').run(filePath);
    const state = statSync(filePath);
    if (!state.isFile() || state.size === 0) throw new Error('SQLite created an empty snapshot.');
    return { filePath, sizeBytes: state.size, method: 'vacuum_into' };
  } catch (error) {
    try {
      removeDatabase(filePath);
    } catch {
      // The first error is the one to report.
    }
    throw new QelError(
      'QEL_SQLITE_SNAPSHOT_FAILED',
      `Unable to create a consistent SQLite snapshot: ${messageOf(error)}`,
      { cause: error },
    );
  }
}

function removeDatabase(filePath: string): void {
  for (const ending of ['', '-wal', '-shm']) removeFileSync(filePath + ending);
}
