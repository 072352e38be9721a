/*
 * Keeps a purge recoverable by storing its plan as a JSON file beside the data and settling
 * leftover plans later. Before the first rename, the purge writes the hidden names and the case
 * folder's identity; it removes the journal once nothing is left to do. Recovery lists the
 * leftover journals, validates each one and asks the database whether the case still exists. That
 * answer decides between deleting the quarantined files and renaming them back. Both directions
 * skip hidden names that are no longer there, so a half-finished recovery can be repeated.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, normalize } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { messageOf } from '../../../shared/errors.ts';
import { readId, readList, readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import {
  type ArtifactPathIdentity,
  captureArtifactPathIdentity,
  flushFolder,
  isNameTaken,
  removeFileSync,
  targetPathKey,
  writeJsonAtomically,
} from '../../../utils/files/index.ts';
import { isMaintenanceJobRunning } from '../../../utils/maintenance-jobs.ts';
import { isForeignShare } from '../../../utils/storage/managed-path-checks.ts';
import { type ArtifactReferenceIndex, createArtifactReferenceIndex } from './artifact-references.ts';
import {
  cleanupQuarantinedCasePurgeArtifacts,
  type PurgeQuarantineEntry,
  QUARANTINE_PREFIX,
  removeEmptyManagedCaseDirectory,
  restoreQuarantinedCasePurgeArtifacts,
} from './purge-quarantine.ts';

/**
 * Exists from before a purge's first rename until the purge is finished or undone. If its case still exists, recovery
 * undoes the purge; otherwise it finishes it.
 */
export interface CasePurgeJournal {
  /**
   * New journals get 3. Versions 1 and 2 are still read, and their entries may lack an identity.
   */
  readonly version: 1 | 2 | 3;
  readonly kind: 'case-purge';
  /**
   * Names the journal file. The purge also builds it into the hidden names, as in
   * ".qel-purge-<operationId>-0" for the first entry.
   */
  readonly operationId: string;
  readonly caseId: number;
  readonly pid: number;
  /**
   * A pid can be reused, so the start time tells two processes with the same pid apart.
   */
  readonly processStartedAt: string;
  readonly createdAt: string;
  /**
   * Null after reading a journal that names no folder; the folder step is then left out.
   */
  readonly managedCaseDirectory: string | null;
  /** Not recursive; null if the folder didn't exist. */
  readonly managedCaseIdentity: ArtifactPathIdentity | null;
  readonly entries: readonly PurgeQuarantineEntry[];
}

export interface CasePurgeReconcileResult {
  /** The numbers of interrupted purges that were finished, undone, and skipped because they may still be running. */
  readonly cleaned: number;
  readonly restored: number;
  readonly active: number;
  /** They are tried again the next time. */
  readonly unresolved: readonly { readonly journalPath: string; readonly error: string }[];
}

export const purgeJournalFolder = (dataDir: string): string => join(dataDir, '.case-purge-journal');

export function beginPurgeJournal(
  journalDir: string,
  purge: Pick<CasePurgeJournal, 'caseId' | 'entries'> & { readonly managedCaseDirectory: string },
  operationId: string = randomUUID(),
): { readonly journalPath: string; readonly record: CasePurgeJournal } {
  // Taken before any file moves and without the contents, since the purge itself takes files out
  // of this folder.
  const caseFolder = captureArtifactPathIdentity(purge.managedCaseDirectory);
  const record: CasePurgeJournal = {
    version: 3,
    kind: 'case-purge',
    operationId,
    caseId: purge.caseId,
    pid: process.pid,
    processStartedAt: new Date(performance.timeOrigin).toISOString(),
    createdAt: isoNow(),
    managedCaseDirectory: caseFolder.targetPath,
    managedCaseIdentity: caseFolder.exists ? caseFolder : null,
    entries: purge.entries,
  };
  const journalPath = join(journalDir, `${operationId}.json`);
  // Must succeed before the first rename. A crash after a rename without a journal would leave
  // hidden files that recovery knows nothing about.
  writeJsonAtomically(journalPath, record);
  return { journalPath, record };
}

export function removePurgeJournal(journalPath: string): void {
  removeFileSync(journalPath);
  // Without the flush, a power cut could bring the deleted journal back.
  flushFolder(dirname(journalPath));
}

/**
 * Finishes or undoes every purge that was interrupted. Never throws: a journal that fails stays for the next time.
 * `evaluateOwner` tells whether the process that wrote a journal has gone.
 */
export function reconcileCasePurgeJournals({
  journalDir,
  db,
  evaluateOwner,
}: {
  readonly journalDir: string;
  readonly db: Database;
  readonly evaluateOwner: (journalPath: string, record: unknown) => { readonly stale: boolean };
}): CasePurgeReconcileResult {
  const outcomes = { cleaned: 0, restored: 0, active: 0 };
  const unresolved: { journalPath: string; error: string }[] = [];
  const caseExists = db.prepare<[id: number]>('SELECT 1 FROM cases WHERE id = ?');

  /** A journal of this process is abandoned when only its worker thread has died. */
  const isAbandoned = (journalPath: string, record: CasePurgeJournal) =>
    record.pid === process.pid ? !isMaintenanceJobRunning() : evaluateOwner(journalPath, record).stale;

  function reconcile(journalPath: string): keyof typeof outcomes {
    const record = readPurgeJournal(journalPath);
    // Checked before the owner: once the case is gone, the purge can only go forward, whoever does
    // it.
    if (!caseExists.get(record.caseId)) {
      finishPurge(record, createArtifactReferenceIndex(db, record.caseId));
      // Last, because a throw from the step before must leave the journal for another attempt.
      removePurgeJournal(journalPath);
      return 'cleaned';
    }
    if (!isAbandoned(journalPath, record)) return 'active';
    // Entries that were never renamed are passed over. If a crash came after two of five renames,
    // those two get their names back and the other three count as no error.
    const { length } = restoreQuarantinedCasePurgeArtifacts(record.entries);
    if (length) throw new Error(`${length} quarantine artifact(s) could not be restored.`);
    removePurgeJournal(journalPath);
    return 'restored';
  }

  for (const journalPath of journalsIn(journalDir, unresolved)) {
    try {
      // The counter goes up only after reconcile returns, so a journal that throws is listed as
      // unresolved and not counted as well.
      outcomes[reconcile(journalPath)]++;
    } catch (error) {
      unresolved.push({ journalPath, error: messageOf(error) });
    }
  }
  return { ...outcomes, unresolved };
}

/** Deletes the purge's remaining files, or throws. */
function finishPurge(
  { entries, managedCaseDirectory, managedCaseIdentity }: CasePurgeJournal,
  references: ArtifactReferenceIndex,
): void {
  const assertOwnership = (path: string) => references.assertNoOverlap([path]);
  const { length } = cleanupQuarantinedCasePurgeArtifacts(entries, assertOwnership);
  // Stops before the case folder is touched and keeps the journal. The next run retries only what
  // still has its hidden name.
  if (length) throw new Error(`${length} quarantine artifact(s) remain unavailable.`);
  if (!managedCaseDirectory) return;
  // The list holds one error at most; a folder that still contains files counts as one.
  const [kept] = removeEmptyManagedCaseDirectory(managedCaseDirectory, managedCaseIdentity, assertOwnership);
  if (kept) throw new Error(kept.error);
}

function journalsIn(
  journalDir: string,
  unresolved: { journalPath: string; error: string }[],
): readonly string[] {
  try {
    // A folder that doesn't exist yet means no journals, not an error.
    if (!isNameTaken(journalDir)) return [];
    const files = readdirSync(journalDir, { withFileTypes: true }).filter((entry) => entry.isFile());
    const paths = files.map(({ name }) => join(journalDir, name));
    // A half-written journal means that its purge never began.
    const unfinished = isMaintenanceJobRunning() ? [] : paths.filter((path) => path.endsWith('.tmp'));
    for (const path of unfinished) removeFileSync(path);
    return paths.filter((path) => /\.json$/i.test(path));
  } catch (error) {
    // A failure to list the folder or to delete a ".tmp" file skips all journals for this run and
    // is reported under the folder's path.
    unresolved.push({ journalPath: journalDir, error: messageOf(error) });
    return [];
  }
}

/** A journal decides what is deleted, so anything that a purge wouldn't have written is rejected. */
export function readPurgeJournal(journalPath: string): CasePurgeJournal {
  const record = readRecord(JSON.parse(readFileSync(journalPath, 'utf8')));
  const isKnown = [1, 2, 3].includes(Number(record.version)) && record.kind === 'case-purge';
  if (!isKnown || !readId(record.caseId)) throw new Error('Case purge journal has an unsupported format.');
  // An empty list is valid: only the case folder is then left to deal with.
  if (!Array.isArray(record.entries)) throw new Error('Case purge journal has an invalid entry list.');
  const managedCaseDirectory = readText(record.managedCaseDirectory);
  if (isForeignShare(managedCaseDirectory)) throw unsafePath();
  // The spread comes first, so that the checked and normalised values below replace the stored
  // ones.
  return {
    ...(record as unknown as CasePurgeJournal),
    caseId: readId(record.caseId),
    managedCaseDirectory: managedCaseDirectory || null,
    managedCaseIdentity: (record.managedCaseIdentity as ArtifactPathIdentity | undefined) ?? null,
    entries: readList(record.entries).map(readEntry),
  };
}

const unsafePath = (): Error => new Error('Case purge journal contains an unsafe artifact path.');

function readEntry(entry: unknown): PurgeQuarantineEntry {
  const stored = readRecord(entry);
  // Normalised first, so that ".." can't distort the comparison of folders below. An empty path
  // becomes ".", which is not absolute and is rejected.
  const targetPath = normalize(readText(stored.targetPath));
  const quarantinePath = normalize(readText(stored.quarantinePath));
  // Accepts only a rename within one folder to a name with the purge prefix. For "/data/a/x.pdf",
  // "/data/a/.qel-purge-1-0" passes, while "/data/b/.qel-purge-1-0" and "/data/a/y.pdf" fail. As
  // both share a folder, the share check on the target covers the hidden path too.
  const isSafe =
    isAbsolute(targetPath) &&
    isAbsolute(quarantinePath) &&
    !isForeignShare(targetPath) &&
    targetPathKey(targetPath) !== targetPathKey(quarantinePath) &&
    targetPathKey(dirname(targetPath)) === targetPathKey(dirname(quarantinePath)) &&
    basename(quarantinePath).toLowerCase().startsWith(QUARANTINE_PREFIX);
  if (!isSafe) throw unsafePath();
  return { ...(stored as unknown as PurgeQuarantineEntry), targetPath, quarantinePath };
}
