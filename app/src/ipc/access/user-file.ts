import { join } from 'node:path';
import { openUserDatabase, type UserDatabase } from '../../db/access/user-database.ts';
import { createConsistentSqliteSnapshot, type SqliteSnapshotResult } from '../../db/sqlite-snapshot.ts';
import { refusal } from './refusal.ts';

/** The open user database. A restore closes it while the sessions continue. */
export interface UserFile {
  /** Undefined before the first open, after a failed one, and after a close. */
  readonly current: UserDatabase | undefined;
  /** Throws the refusal while there is none. */
  requireUsers(): UserDatabase;
  initAuthDb(dataDir: string): void;
  close(): void;
  /** Stays known after a close; null before the first opening. */
  getStoredAuthDbPath(): string | null;
  createAuthDbSnapshot(destination: string): SqliteSnapshotResult;
}

export const NOT_OPEN = 'Auth DB not initialized';

export function createUserFile(): UserFile {
  let current: UserDatabase | undefined;
  let path: string | null = null;

  function requireUsers(): UserDatabase {
    if (!current) throw refusal(NOT_OPEN);
    return current;
  }

  return {
    get current() {
      return current;
    },
    requireUsers,
    initAuthDb(dataDir) {
      path = join(dataDir, 'qel-auth.sqlite');
      current = openUserDatabase(path);
    },
    close() {
      current?.db.close();
      current = undefined;
    },
    getStoredAuthDbPath: () => path,
    createAuthDbSnapshot: (destination) => createConsistentSqliteSnapshot(requireUsers().db, destination),
  };
}
