import type { DatabaseFile } from '../../../db/backup/database-jobs.ts';

/** The passphrase that unlocked this process. It is kept in memory only. */
let runtimePassphrase: string | null = null;

export const getRuntimeCaseDbPassphrase = (): string | null => runtimePassphrase;

/** An empty text means none. */
export function setRuntimeCaseDbPassphrase(passphrase: string | null): void {
  runtimePassphrase = passphrase || null;
}

/** Forgets the passphrase. Close the database first. */
export function lockCaseDatabaseSession(): void {
  runtimePassphrase = null;
}

/** The open case database, for a worker that opens it with a connection of its own. */
export const caseDatabaseFile = ({ dbPath }: Pick<DatabaseFile, 'dbPath'>): DatabaseFile => ({
  dbPath,
  key: getRuntimeCaseDbPassphrase(),
});
