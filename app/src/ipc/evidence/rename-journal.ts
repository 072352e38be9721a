/**
 * Gives a stored file a new name in its folder. At every moment the row names a file that exists.
 *
 *   Phase                        The row names   After a crash here, the next open …
 *   1. write the journal         the old name    deletes the journal
 *   2. link the new name         the old name    deletes the new name and the journal
 *   3. update the row, flushed   the new name    deletes the old name and the journal
 *   4. delete the old name       the new name    deletes the journal
 *   5. delete the journal        the new name    has nothing to do
 *
 * Before phase 3, a journal is left alone while its process lives: that process is about to commit the new name.
 */
import { linkSync, lstatSync } from 'node:fs';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import type { EvidenceAccessRow } from '../../db/evidence/evidence-lookups.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { mayHaveCommitted } from '../../utils/commit-failure.ts';
import {
  flushFolder,
  isNameTaken,
  noteNewName,
  removeFileSync,
  targetPathKey,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { resolveEvidencePath } from '../../utils/storage/managed-storage.ts';
import {
  auditWarning,
  discardJournal,
  type FoundJournal,
  settleJournals,
  type UnresolvedJournal,
  writeJournal,
} from '../workspace/recovery/journal-files.ts';
import { commitFileChange } from './unlocked-item.ts';

const log = logFor('evidence');

export interface FileRename {
  readonly db: QelDb;
  readonly dataDir: string;
  readonly row: EvidenceAccessRow;
  /** A free name in the folder of the item's file. */
  readonly destPath: string;
  readonly actor: string;
  /** Left out, the stored code stays. */
  readonly namingLocationCode?: string | undefined;
}

export interface RenamedFile {
  readonly storedName: string;
  readonly path: string;
  /** What the next open of the database still has to delete. */
  readonly retainedSource: boolean;
  readonly retainedJournal: boolean;
}

export interface RenameReconciliation {
  readonly recovered: number;
  readonly unresolved: readonly UnresolvedJournal[];
}

interface RenamePaths {
  readonly sourcePath: string;
  readonly destinationPath: string;
}

export function renameEvidenceFileAtomically(rename: FileRename): RenamedFile {
  const { db, dataDir, row, actor, namingLocationCode } = rename;
  const key = { caseId: row.case_id, evidenceId: row.id };
  const paths = { sourcePath: resolve(resolveEvidencePath(row)), destinationPath: resolve(rename.destPath) };
  const { sourcePath, destinationPath: path } = paths;
  if (isSamePath(sourcePath, path))
    throw new Error('Evidence rename requires distinct source and destination paths.');
  const storedName = basename(path);
  const previousName = row.stored_name || basename(sourcePath);

  const journalPath = writeJournal(dataDir, 'evidence-rename', { ...key, ...paths });
  try {
    linkSync(sourcePath, path);
  } catch (error) {
    discardJournal(journalPath);
    throw linkFailure(error);
  }
  try {
    flushFolder(dirname(path));
    commitFileChange(db, row, 'renaming', () =>
      db.recordEvidenceRename(key, { storedName, path, previousName, namingLocationCode }, actor),
    );
  } catch (error) {
    // In doubt both names stay: the next open sees which one the row has, and deletes the other.
    if (!mayHaveCommitted(error)) rollBack(paths, journalPath, error);
    throw error;
  }
  return { storedName, path, ...cleanUp(rename, paths, journalPath) };
}

const isSamePath = (one: string, other: string): boolean => targetPathKey(one) === targetPathKey(other);

/** The system's own message holds both paths and a code that means nothing to the user. */
function linkFailure(cause: unknown): QelError {
  const message =
    codeOf(cause) === 'ENAMETOOLONG'
      ? 'The new name is too long. Choose a shorter one.'
      : 'The file could not be given its new name. Check that the evidence folder is writable and try again.';
  return new QelError(codeOf(cause), message, { cause });
}

/** Flushed, so that a power cut can't bring the name back after its journal is gone. */
function removeName(path: string): void {
  removeFileSync(path);
  flushFolder(dirname(path));
}

function rollBack({ sourcePath, destinationPath }: RenamePaths, journalPath: string, cause: unknown): void {
  try {
    removeName(destinationPath);
  } catch (error) {
    throw new QelError(
      'QEL_EVIDENCE_RENAME_CLEANUP_INCOMPLETE',
      `Evidence rename failed. The original evidence remains available, but the unused destination link could not be removed. Cleanup path: ${destinationPath}. ${messageOf(error)}`,
      { cause, sourcePath, cleanupPath: destinationPath },
    );
  }
  discardJournal(journalPath);
}

/** The rename is committed, so a failure here is a warning. The journal stays, and the next open tries again. */
function cleanUp({ db, dataDir, row, actor }: FileRename, paths: RenamePaths, journalPath: string) {
  const { sourcePath, destinationPath: canonicalPath } = paths;
  const warn = (message: string, meta: object) =>
    auditWarning(db, { caseId: row.case_id, actor, message, meta: { evidenceId: row.id, ...meta } });
  noteNewName(dataDir, sourcePath, canonicalPath);
  try {
    removeName(sourcePath);
  } catch {
    const message = `Evidence rename retained the prior filesystem link: ${basename(sourcePath)}`;
    warn(message, { retainedPath: sourcePath, canonicalPath });
    return { retainedSource: true, retainedJournal: true };
  }
  try {
    removeFileSync(journalPath);
  } catch (error) {
    const message = 'Evidence rename completed, but its cleanup journal remains pending.';
    warn(message, { journalPath, canonicalPath, error: messageOf(error) });
    return { retainedSource: false, retainedJournal: true };
  }
  return { retainedSource: false, retainedJournal: false };
}

/** Deletes the second name that an interrupted rename has left. */
export function reconcileEvidenceRenameJournals(db: QelDb, dataDir: string): RenameReconciliation {
  let recovered = 0;
  const review = 'Evidence rename cleanup requires administrator review.';
  const unresolved = settleJournals(db, dataDir, 'evidence-rename', review, (journal) => {
    if (settleRename(db, journal)) recovered++;
  });
  for (const journal of unresolved) log.warn('Rename cleanup remains unresolved.', journal);
  return { recovered, unresolved };
}

/** Returns false for a rename that its process may still commit. */
function settleRename(db: QelDb, { journalPath, record, isWriterGone }: FoundJournal): boolean {
  const { sourcePath, destinationPath, ...key } = readRenameJournal(record);
  const row = db.getCustodyEvidenceRow(key);
  if (!row) throw new Error('The evidence row referenced by the rename journal no longer exists.');
  const canonicalPath = resolve(resolveEvidencePath(row));
  const isCommitted = isSamePath(canonicalPath, destinationPath);
  if (!isCommitted && !isSamePath(canonicalPath, sourcePath)) {
    throw new Error('The evidence row no longer points to either rename path.');
  }
  if (!isCommitted && !isWriterGone) return false;

  const leftover = isCommitted ? sourcePath : destinationPath;
  if (isNameTaken(leftover)) {
    if (!isSameFile(leftover, canonicalPath)) {
      throw new Error('Rename cleanup path is not the same file as the canonical evidence path.');
    }
    removeName(leftover);
  }
  if (!isNameTaken(canonicalPath)) throw new Error('The canonical evidence file is missing.');
  removeFileSync(journalPath);
  return true;
}

function readRenameJournal(record: FoundJournal['record']) {
  if (record.version !== 1 || !readText(record.operationId)) {
    throw new Error('Evidence rename journal has an unsupported format.');
  }
  const [sourcePath, destinationPath] = [
    absolutePath(record.sourcePath),
    absolutePath(record.destinationPath),
  ];
  const [caseId, evidenceId] = [readId(record.caseId), readId(record.evidenceId)];
  const areSiblings =
    !isSamePath(sourcePath, destinationPath) && isSamePath(dirname(sourcePath), dirname(destinationPath));
  if (!caseId || !evidenceId || !areSiblings)
    throw new Error('Evidence rename journal identity or paths are invalid.');
  return { caseId, evidenceId, sourcePath, destinationPath };
}

function absolutePath(recorded: unknown): string {
  const path = readText(recorded);
  if (!isAbsolute(path)) throw new Error('Evidence rename journal contains a relative path.');
  return resolve(path);
}

/** A file system without file ids reports 0 for all. A link count of 1 means two spellings of a single name. */
function isSameFile(onePath: string, otherPath: string): boolean {
  const [one, other] = [onePath, otherPath].map((path) =>
    lstatSync(path, { bigint: true, throwIfNoEntry: false }),
  );
  return (
    !!one && !!other && one.ino !== 0n && one.ino === other.ino && one.dev === other.dev && one.nlink > 1n
  );
}
