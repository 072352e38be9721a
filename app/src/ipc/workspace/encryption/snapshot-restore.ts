/**
 * Puts a safety snapshot back in place of the live files, by renames alone, so that a full disk can't stop it. The live
 * files go into the snapshot's folder, whose removal then destroys them.
 *
 * After a crash between the renames, the database is missing: the next start finds the snapshot in the change's journal
 * and goes on. Once the snapshot's database is in place, only the security config may be wrong, and that follows from
 * the database.
 */
import { lstatSync } from 'node:fs';
import { basename, join } from 'node:path';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { flushFolder, renamePathSync } from '../../../utils/files/index.ts';
import type { CaseDbSecuritySnapshotRef } from './change-journal.ts';
import { getCaseDbSecurityFilePath } from './security-config.ts';
import { validateSnapshot } from './snapshot-files.ts';

export interface SnapshotRestore {
  readonly dataDir: string;
  readonly dbPath: string;
  readonly snapshot: CaseDbSecuritySnapshotRef;
}

export function restoreSnapshot({ dataDir, dbPath, snapshot }: SnapshotRestore): void {
  const { safetyDir, database, config } = validateSnapshot(dataDir, snapshot);
  const configPath = getCaseDbSecurityFilePath(dataDir);
  const moves: Move[] = [];
  function move(from: string, to: string): void {
    renamePathSync(from, to);
    moves.push({ from, to });
  }
  try {
    // SQLite would apply an old journal to the restored database.
    for (const live of [dbPath, `${dbPath}-wal`, `${dbPath}-shm`, `${dbPath}-journal`, configPath]) {
      const state = lstatSync(live, { throwIfNoEntry: false });
      if (state?.isSymbolicLink()) throw new Error('Live database recovery path contains a reparse point.');
      if (state) move(live, join(safetyDir, `prior-${basename(live)}`));
    }
    move(database, dbPath);
    if (config) move(config, configPath);
    flushFolder(dataDir);
  } catch (error) {
    throw undo(moves, safetyDir, error);
  }
}

interface Move {
  readonly from: string;
  readonly to: string;
}

/** Moves everything back. Returns the error to throw. */
function undo(moves: readonly Move[], safetyDir: string, error: unknown): unknown {
  const rollbackFailures: string[] = [];
  for (const { from, to } of moves.toReversed()) {
    try {
      renamePathSync(to, from);
    } catch (failure) {
      rollbackFailures.push(`restore ${basename(from)}: ${messageOf(failure)}`);
    }
  }
  if (!rollbackFailures.length) return error;
  return new QelError(
    'QEL_DB_SECURITY_ROLLBACK_INCOMPLETE',
    `${messageOf(error)} Prior database rollback was incomplete. Recovery files were retained at ${safetyDir}. ${rollbackFailures.join('; ')}`,
    { cause: error, recoveryPath: safetyDir, rollbackFailures },
  );
}
