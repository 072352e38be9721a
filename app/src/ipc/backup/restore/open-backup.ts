/** Checks a backup as far as that is possible before anything live changes. Takes no lock. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PassphraseRefusal } from '../../../shared/channels/backup.ts';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { assertFileJobAuthority, type PickedPath, runFileJob } from '../../../utils/files/index.ts';
import { allEnded } from '../../../utils/flow.ts';
import { getRuntimeCaseDbPassphrase } from '../../workspace/encryption/runtime-passphrase.ts';
import { AUTH_DB, CASE_DB } from '../../workspace/workspace-folders.ts';
import { newerVersionOf } from '../backup-format.ts';
import { runRestoreDatabaseJob } from './restore-database-jobs.ts';
import { type BackupDescription, runRestoreFileJob } from './restore-file-jobs.ts';

const EXTRACTIONS_AT_ONCE = 4;

export interface ChosenBackup {
  readonly zipPath: PickedPath;
  /** Empty without one. */
  readonly passphrase: string;
  readonly restoreAuthDb: boolean;
  /** The page's id for the restore. */
  readonly operationId: string;
}

/** A backup that can take the workspace's place. */
export interface CheckedBackup extends BackupDescription {
  /** The rebuilt case database, with the counts of the backup's own. */
  readonly dbPath: string;
  readonly sourceCounts: Awaited<ReturnType<typeof rebuild>>['sourceCounts'];
  /** Null for a plain backup. */
  readonly passphrase: string | null;
  readonly hasAuthDb: boolean;
}

/** Unpacks the archive into the private folder `tempDir`, which its caller removes. */
export async function openBackup(
  { zipPath, passphrase: given, restoreAuthDb, operationId }: ChosenBackup,
  tempDir: string,
): Promise<CheckedBackup | PassphraseRefusal> {
  const { folder, hashesPaths } = await extract(zipPath, tempDir, operationId);
  const backup = await runRestoreFileJob('describeBackup', { folder, hashesPaths });
  const authDbPath = join(folder, AUTH_DB);
  const hasAuthDb = existsSync(authDbPath);
  if (restoreAuthDb) {
    if (!hasAuthDb) {
      throw new Error(
        'User account restore was requested, but this backup does not contain qel-auth.sqlite. No live data was changed.',
      );
    }
    await runRestoreDatabaseJob('validateAuthDatabase', { authDbPath });
  }

  const { enabled } = backup.security;
  const passphrase = enabled ? given || getRuntimeCaseDbPassphrase() : null;
  const passphraseRequired = { reason: 'passphrase_required', dbEncryption: backup.security } as const;
  if (enabled && !passphrase) return passphraseRequired;
  assertFileJobAuthority();
  const rebuilt = await rebuild(backup, tempDir, passphrase).catch((error) => {
    if (enabled && codeOf(error) === 'SQLITE_NOTADB') return null;
    throw error;
  });
  // The live database's passphrase was only a guess.
  if (!rebuilt) return given ? { reason: 'invalid_passphrase' } : passphraseRequired;
  const dbPath = rebuilt.normalizedDb;
  const { formatVersion, meta } = backup;
  await runRestoreFileJob('checkBackupParts', { folder, formatVersion, meta, dbPath, hashesPaths });
  assertFileJobAuthority();
  return { ...backup, dbPath, sourceCounts: rebuilt.sourceCounts, passphrase, hasAuthDb };
}

/** Extracts with several jobs side by side, and hashes the files while they are written. */
async function extract(zipPath: string, tempDir: string, operationId: string) {
  const folder = join(tempDir, 'archive');
  // Beside the archive's files, or they would count as undeclared.
  const hashesPaths = Array.from({ length: EXTRACTIONS_AT_ONCE }, (_none, index) =>
    join(tempDir, `hashes-${index}.json`),
  );
  const failure = new AbortController();
  const jobs = hashesPaths.map((hashesPath, index) => {
    const share = { index, of: EXTRACTIONS_AT_ONCE };
    const payload = { zipPath, destDir: folder, hashesPath, share };
    // The page shows the progress of one job; the others are about as far.
    const options = { signal: failure.signal, operationId, broadcast: index === 0 };
    return runFileJob('extractArchive', payload, options);
  });
  for (const job of jobs) job.catch((error) => failure.abort(error));
  await allEnded(jobs).catch((error) => {
    const fault = messageOf(error);
    if (!/^Archive entry\b/.test(fault)) throw error;
    throw new Error(
      `The backup file is damaged. No live data was changed. Choose another backup. (${fault})`,
      {
        cause: error,
      },
    );
  });
  return { folder, hashesPaths };
}

function rebuild(backup: BackupDescription, tempDir: string, sourcePassphrase: string | null) {
  const { folder } = backup;
  const [extractedWal, extractedShm] = ['-wal', '-shm'].map((ending) => {
    const path = join(folder, CASE_DB + ending);
    return existsSync(path) ? path : null;
  });
  return runRestoreDatabaseJob('rebuildBackupDatabase', {
    extractedDb: join(folder, CASE_DB),
    extractedWal: extractedWal ?? null,
    extractedShm: extractedShm ?? null,
    tempDir,
    sourcePassphrase,
    newerVersion: newerVersionOf(backup),
  });
}
