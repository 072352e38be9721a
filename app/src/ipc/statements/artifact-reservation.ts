/** `<final name>.lock` lets one request at a time create a statement file, across all windows and processes. */
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import {
  assertFileJobAuthority,
  ensureDirectory,
  isNameTaken,
  readJson,
  removeFileIfExists,
  removeFileSync,
  renamePathSync,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { evaluateWorkspaceProcessRecord, thisProcess } from '../workspace/process-record.ts';

interface ReservationChecks {
  /** Throws unless the record still lacks this file. A file at the final name is then known to be unregistered. */
  validate(): void;
  /** Throws if the revision folder has been replaced. */
  assertOwnership(): void;
}

const log = logFor('statements');
const alreadyReserved = () => new Error('This Statement artifact is already being created.');

/** `work` gets a check that throws once the folder is replaced or another request has taken the lock over. */
export async function withArtifactReservation<Result>(
  finalPath: string,
  work: (assertReserved: () => void) => Promise<Result>,
  { validate, assertOwnership }: ReservationChecks,
): Promise<Result> {
  const lockPath = `${finalPath}.lock`;
  const token = randomUUID();
  const isTaken =
    createLock(lockPath, token) || (recoverStaleReservation(lockPath) && createLock(lockPath, token));
  if (!isTaken) throw alreadyReserved();

  function assertReserved(): void {
    assertOwnership();
    if (readRecord(readJson(lockPath)).token !== token) throw alreadyReserved();
  }

  try {
    validate();
    assertFileJobAuthority();
    assertReserved();
    quarantineUncommittedArtifact(finalPath);
    return await work(assertReserved);
  } finally {
    try {
      removeFileSync(lockPath, { verify: assertReserved });
    } catch (error) {
      log.warn('A Statement reservation was left in place.', { error: messageOf(error) });
    }
  }
}

/** Returns false if the lock exists. */
function createLock(lockPath: string, token: string): boolean {
  let descriptor: number;
  try {
    descriptor = openSync(lockPath, 'wx');
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
  const { pid, processStartedAt } = thisProcess;
  try {
    writeFileSync(
      descriptor,
      JSON.stringify({ schemaVersion: 1, pid, processStartedAt, startedAt: isoNow(), token }),
    );
    fsyncSync(descriptor);
    return true;
  } catch (error) {
    removeFileIfExists(lockPath); // An empty lock would block the name for ten minutes.
    throw error;
  } finally {
    closeSync(descriptor);
  }
}

/** Removes the lock of a process that has ended. Returns whether the name may now be free. */
function recoverStaleReservation(lockPath: string): boolean {
  if (!evaluateWorkspaceProcessRecord(lockPath, readJson(lockPath)).stale) return false;
  const stalePath = `${lockPath}.stale-${randomUUID()}`;
  try {
    renamePathSync(lockPath, stalePath);
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
  removeFileIfExists(stalePath);
  return true;
}

/** Moves a file that an interrupted attempt left at the final name into `_recovery`, where it is kept. */
function quarantineUncommittedArtifact(finalPath: string): void {
  if (!isNameTaken(finalPath)) return;
  const folder = join(dirname(finalPath), '_recovery');
  ensureDirectory(folder);
  renamePathSync(finalPath, join(folder, `${basename(finalPath)}.${Date.now()}.${randomUUID()}.orphan`));
}
