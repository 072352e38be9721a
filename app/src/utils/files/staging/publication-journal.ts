/**
 * The write-ahead journal (`publication.json`) of files that get their final names. Each phase is flushed to disk, and
 * then the owner record is pointed at the journal's exact bytes. What holds after each phase, and what the staging sweep
 * (`leftovers.ts`) does if the process ends there:
 *
 * - declared: the candidates' names are known; the candidates may be missing or partly written, and no final name has
 *   been touched. Recovery removes the candidates.
 * - prepared: every candidate is complete and verified, with identity, size and hash recorded. Each may or may not have
 *   its final name yet. For an intake, recovery asks the database: a registered original stays, an unregistered one is
 *   removed. Any other journal is kept and reported, unless its folder provably never left the build folder. All other
 *   copies of an output are removed either way: hidden candidates, private files, and build folders without a candidate.
 * - published: every output has its final name, and a replaced output waits under `previousPath`. The database record
 *   may or may not be committed. Recovery acts as for `prepared`.
 * - registered: the record is committed, and the receipt names it. Recovery removes the staging folder once no
 *   candidate or replaced output is left; it removes an intake's candidate itself.
 * - complete: no candidate or replaced output is left. Recovery removes the staging folder.
 * - abandoned (from declared or prepared): nothing was published. Recovery acts as for `declared`.
 *
 * After a failed write the journal refuses every further step, and its operation is retained for recovery.
 */
import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { writeJsonAtomically } from '../durable-json.ts';
import type { FailureFlags } from '../failure-flags.ts';
import { targetPathKey } from '../paths.ts';
import {
  describePackageEntryInventory,
  type InventorySummary,
  type PackageEntryInventory,
} from './entry-inventory.ts';
import { isGone, isSameFolder, isSameItem, itemAt } from './places.ts';
import { JOURNAL_FILE, MAX_JOURNAL_BYTES, MAX_JOURNAL_ENTRIES } from './read-journal.ts';
import type {
  FinishedPublication,
  IntegrityStagingOperation,
  PlannedPublication,
  PreparedPublication,
  PublicationJournal,
  PublicationJournalEntry,
  PublicationJournalRecord,
  PublicationPhase,
} from './staging-types.ts';

const PHASES: readonly PublicationPhase[] = ['declared', 'prepared', 'published', 'registered', 'complete'];

const invalid = (message = 'Publication journal input or transition is invalid.'): QelError =>
  new QelError('QEL_INTEGRITY_PUBLICATION_INVALID', message);

/** Creates the journal of a staging operation; each operation has at most one. */
export function createIntegrityPublicationJournal(operation: IntegrityStagingOperation): PublicationJournal {
  const file = join(operation.directory, JOURNAL_FILE);
  let fileIdentity = captureArtifactPathIdentity(file);
  if (fileIdentity.exists) {
    throw invalid('Publication journal already exists; recovery must inspect it.');
  }
  let record: PublicationJournalRecord | null = null;
  /** After a failed write, journal and owner record may disagree. */
  let isUncertain = false;

  function assertUntouched(): void {
    if (isUncertain) {
      throw invalid('Publication journal completion is uncertain. Retain it for recovery.');
    }
    assertArtifactPathIdentity(fileIdentity);
  }

  function recordIn(...phases: readonly PublicationPhase[]): PublicationJournalRecord {
    assertUntouched();
    if (!record || !phases.includes(record.phase)) throw invalid();
    return record;
  }

  function write(next: Omit<PublicationJournalRecord, 'updatedAt'>): void {
    try {
      const whole = { ...next, updatedAt: isoNow() };
      const text = `${JSON.stringify(whole)}\n`;
      const sizeBytes = Buffer.byteLength(text);
      if (sizeBytes > MAX_JOURNAL_BYTES) throw invalid('Publication inventory exceeds its byte limit.');
      isUncertain = true;
      writeJsonAtomically(file, whole);
      fileIdentity = captureArtifactPathIdentity(file);
      const sha256 = createHash('sha256').update(text).digest('hex');
      operation.updatePublicationPointer({ file: JOURNAL_FILE, sha256, sizeBytes, phase: next.phase });
      isUncertain = false;
      record = JSON.parse(text); // A deep copy, since the caller may change its objects.
    } catch (cause) {
      throw incomplete('Publication journaling did not complete.', cause);
    }
  }

  function incomplete(sentence: string, cause: unknown, facts: FailureFlags = {}): QelError {
    operation.retain();
    const flags = { cleanupIncomplete: true, retainOutputs: true, ...facts };
    const message = `${sentence} Preserve operation files for recovery.`;
    return new QelError('QEL_INTEGRITY_PUBLICATION_INCOMPLETE', message, { cause, ...flags });
  }

  /** Records something that has already happened. If recording fails, the error's flags say what has happened. */
  function recordOutcome(requires: PublicationPhase, facts: FailureFlags, step: () => void): void {
    const hasHappened = record && PHASES.indexOf(record.phase) >= PHASES.indexOf(requires);
    try {
      step();
    } catch (cause) {
      throw incomplete('Publication completion is uncertain.', cause, hasHappened ? facts : {});
    }
  }

  return {
    declare({ kind, workspaceId, caseId = null, entityId = null, revisionId = null, entries }) {
      assertUntouched();
      if (record || !entries.length || entries.length > MAX_JOURNAL_ENTRIES) throw invalid();
      assertSeparatePaths(entries);
      write({
        product: 'kestrune',
        version: 1,
        operationId: operation.id,
        phase: 'declared',
        context: { kind, workspaceId, caseId, entityId, revisionId },
        entries: entries.map(planEntry),
        createdAt: isoNow(),
      });
    },

    prepare(values) {
      const current = recordIn('declared', 'prepared');
      write({ ...current, phase: 'prepared', entries: withValues(current, values, prepareEntry) });
    },

    markPublished(values) {
      recordOutcome('prepared', { filesystemCommitted: true }, () => {
        const current = recordIn('prepared');
        write({ ...current, phase: 'published', entries: withValues(current, values, finishEntry) });
      });
    },

    markRegistered({ receiptId, receiptHash = null }) {
      recordOutcome('published', IN_DATABASE, () => {
        write({ ...recordIn('published'), phase: 'registered', receipt: { receiptId, receiptHash } });
      });
    },

    markComplete() {
      recordOutcome('registered', IN_DATABASE, () => {
        const current = recordIn('registered');
        for (const entry of current.entries) assertCleared(entry);
        write({ ...current, phase: 'complete', cleanupComplete: true });
      });
    },

    abandon() {
      if (!record) return;
      write({ ...recordIn('declared', 'prepared'), phase: 'abandoned' });
      operation.retain();
    },
  };
}

const IN_DATABASE = { filesystemCommitted: true, databaseCommitted: true, receiptPending: true } as const;

/** Every entry must get exactly one value. */
function withValues<Value extends { readonly id: string }>(
  { entries }: PublicationJournalRecord,
  values: readonly Value[],
  add: (entry: PublicationJournalEntry, value: Value) => PublicationJournalEntry,
): PublicationJournalEntry[] {
  const byId = new Map(values.map((value) => [value.id, value]));
  if (values.length !== entries.length) throw invalid();
  return entries.map((entry) => {
    const value = byId.get(entry.id);
    if (!value) throw invalid();
    return add(entry, value);
  });
}

function assertSeparatePaths(entries: readonly PlannedPublication[]): void {
  const paths = entries.flatMap(({ candidatePath, finalPath, previousPath }) =>
    [candidatePath, finalPath, previousPath].flatMap((path) => (path ? [resolve(path)] : [])),
  );
  const isSeparate =
    new Set(paths.map((path) => targetPathKey(path))).size === paths.length &&
    new Set(entries.map(({ id }) => id)).size === entries.length &&
    (entries.length === 1 || entries.every(({ entryType }) => !entryType));
  const haveFolders = [...new Set(paths.map(dirname))].every((folder) =>
    isExistingDirectoryIdentity(captureArtifactPathIdentity(folder, { allowVolumeRoot: true })),
  );
  if (!isSeparate || !haveFolders) throw invalid();
}

function planEntry({
  id,
  entryType,
  expectedDestinationIdentity: expected,
  ...given
}: PlannedPublication): PublicationJournalEntry {
  const [candidatePath, finalPath] = [resolve(given.candidatePath), resolve(given.finalPath)];
  const previousPath = given.previousPath ? resolve(given.previousPath) : null;
  const candidateIdentity = captureArtifactPathIdentity(candidatePath);
  const destinationIdentity = expected
    ? assertArtifactPathIdentity(expected, finalPath)
    : captureArtifactPathIdentity(finalPath);
  const previousIdentity = previousPath ? captureArtifactPathIdentity(previousPath) : null;

  if (entryType) {
    if (!isExistingDirectoryIdentity(candidateIdentity) || previousPath) throw invalid();
    if (destinationIdentity.exists) throw invalid('Folder publication requires an absent destination.');
  } else if (candidateIdentity.exists) {
    throw invalid('A planned capture candidate already exists.');
  }
  if (destinationIdentity.exists && !(expected && previousPath)) {
    throw invalid('Existing output replacement requires recorded ownership and a previous-output path.');
  }
  if (
    previousIdentity?.exists ||
    (previousIdentity && !isSameFolder(previousIdentity, destinationIdentity))
  ) {
    throw invalid();
  }
  return {
    id,
    ...(entryType && { entryType }),
    candidatePath,
    finalPath,
    previousPath,
    candidateIdentity,
    destinationIdentity,
    previousIdentity,
  };
}

function prepareEntry(planned: PublicationJournalEntry, value: PreparedPublication): PublicationJournalEntry {
  const { id: _id, candidateIdentity, finalPath = planned.finalPath, ...found } = value;
  const { candidatePath } = planned;
  assertArtifactPathIdentity(candidateIdentity, candidatePath);
  const entry = underName(planned, resolve(finalPath));
  const isPrepared =
    'sha256' in found
      ? !entry.entryType && isFileOfSize(candidatePath, found.sizeBytes)
      : entry.entryType && isSameItem(candidateIdentity, entry.candidateIdentity);
  if (!isPrepared) throw invalid();
  return 'sha256' in found
    ? { ...entry, candidateIdentity, ...found }
    : { ...entry, ...checkedSummary(found) };
}

function underName(entry: PublicationJournalEntry, finalPath: string): PublicationJournalEntry {
  if (finalPath === entry.finalPath) {
    assertArtifactPathIdentity(entry.destinationIdentity, finalPath);
    return entry;
  }
  const destinationIdentity = captureArtifactPathIdentity(finalPath);
  const isFree = !destinationIdentity.exists && isSameFolder(destinationIdentity, entry.destinationIdentity);
  if (!isFree || entry.previousPath) throw invalid();
  return { ...entry, finalPath, destinationIdentity };
}

/** The journal keeps only the summary, so it is computed again from the list that it stands for. */
function checkedSummary({ entries, ...claimed }: PackageEntryInventory): InventorySummary {
  const { entries: _sorted, ...summary } = describePackageEntryInventory(entries);
  if (!isDeepStrictEqual(summary, claimed)) throw invalid();
  return summary;
}

function isFileOfSize(path: string, sizeBytes: number): boolean {
  const stats = lstatSync(path);
  return stats.isFile() && stats.size === sizeBytes;
}

function finishEntry(entry: PublicationJournalEntry, value: FinishedPublication): PublicationJournalEntry {
  const { candidateIdentity, destinationIdentity, previousPath, previousIdentity } = entry;
  const { finalIdentity, unstableFileIds = false } = value;
  assertMoved(candidateIdentity, finalIdentity, entry.finalPath, unstableFileIds);
  if (!isSameFolder(finalIdentity, destinationIdentity)) {
    throw invalid('Publication destination parent changed.');
  }
  let publishedPreviousIdentity: ArtifactPathIdentity | null = null;
  if (destinationIdentity.exists) {
    publishedPreviousIdentity = value.previousIdentity ?? null;
    if (!publishedPreviousIdentity || !previousPath || !previousIdentity) throw invalid();
    assertMoved(destinationIdentity, publishedPreviousIdentity, previousPath, unstableFileIds);
    if (!isSameFolder(publishedPreviousIdentity, previousIdentity)) throw invalid();
  }
  return {
    ...entry,
    finalIdentity,
    publishedPreviousIdentity,
    ...(unstableFileIds && { unstableFileIds }),
  };
}

/** Verifies that the path holds the moved item itself, not a copy of it. */
function assertMoved(
  from: ArtifactPathIdentity,
  to: ArtifactPathIdentity,
  path: string,
  hasNewId: boolean,
): void {
  assertArtifactPathIdentity(to, path);
  const [before, after] = [itemAt(from), itemAt(to)];
  const isMoved = hasNewId
    ? after && before?.dev === after.dev && before.directory === after.directory
    : isSameItem(from, to);
  if (!isMoved) throw invalid();
}

function assertCleared(entry: PublicationJournalEntry): void {
  const { finalIdentity, finalPath, candidatePath, candidateIdentity, previousPath, previousIdentity } =
    entry;
  if (finalIdentity) assertArtifactPathIdentity(finalIdentity, finalPath);
  const isCleared =
    isGone(candidatePath, candidateIdentity) &&
    (!previousPath || !previousIdentity || isGone(previousPath, previousIdentity));
  if (!isCleared) throw invalid('Inventoried publication cleanup is incomplete.');
}
