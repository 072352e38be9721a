import { lstatSync } from 'node:fs';
import { basename } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { type ArtifactPathIdentity, captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { CANDIDATE_NAME } from '../capture/candidates.ts';
import { isDescendantPath } from '../paths.ts';
import { removeFileSync, verifyOnRetry } from '../rename-remove.ts';
import { isNameTaken } from '../set-aside.ts';
import { isSameFolder, isSameItem } from './places.ts';
import { isIntake } from './read-journal.ts';
import type { PublicationJournalEntry, PublicationJournalRecord, StagingAnswer } from './staging-types.ts';

/** A removable file that an ended operation left outside its staging folder. */
export interface Leftover {
  readonly path: string;
  readonly recorded: ArtifactPathIdentity;
  /** The file is at its final name, and may still be hard-linked to its candidate. */
  readonly isOutput?: boolean;
}

interface EndedOperation {
  readonly directory: string;
  readonly journal: PublicationJournalRecord;
  /** The operation's verified build folders, which are removed whole. */
  readonly buildFolders: readonly string[];
  readonly registration: StagingAnswer['registration'];
}

/** The files to remove with an operation's folder. Returns null if the folder must stay: an output may be unrecorded. */
export function findLeftovers(operation: EndedOperation): readonly Leftover[] | null {
  const { journal } = operation;
  const found = journal.entries.map((entry) => {
    switch (journal.phase) {
      case 'declared':
      case 'abandoned':
        return leftoversOfUnpublished(entry, operation);
      case 'complete':
        return isSettled(entry) ? [] : null;
      default:
        if (isIntake(journal)) return leftoversOfIntake(entry, operation.registration);
        if (journal.phase === 'registered') return isSettled(entry) ? [] : null;
        return journal.phase === 'prepared' && isStillStaged(entry, operation) ? [] : null;
    }
  });
  return found.includes(null) ? null : found.flatMap((leftovers) => leftovers ?? []);
}

/** Whether neither a candidate nor a replaced output is left. */
export const isSettled = ({ candidatePath, previousPath }: PublicationJournalEntry): boolean =>
  !isNameTaken(candidatePath) && !(previousPath && isNameTaken(previousPath));

/** Nothing was published, so a file at the final name belongs to someone else and is kept. */
function leftoversOfUnpublished(
  entry: PublicationJournalEntry,
  operation: EndedOperation,
): readonly Leftover[] | null {
  const { candidatePath: path, candidateIdentity: recorded, previousPath } = entry;
  if (previousPath && isNameTaken(previousPath)) return null;
  if (!isNameTaken(path)) return [];
  if (entry.entryType) return isInBuildFolder(entry, operation) ? [] : null;
  if (isDescendantPath(operation.directory, path)) return [];
  return CANDIDATE_NAME.test(basename(path)) ? [{ path, recorded }] : null;
}

const isInBuildFolder = (
  { candidatePath }: PublicationJournalEntry,
  { buildFolders }: EndedOperation,
): boolean => buildFolders.some((folder) => isDescendantPath(folder, candidatePath));

/** A folder that is still in its build folder was never published. */
const isStillStaged = (entry: PublicationJournalEntry, operation: EndedOperation): boolean =>
  entry.entryType === 'directory' &&
  isInBuildFolder(entry, operation) &&
  isSameItem(captureArtifactPathIdentity(entry.candidatePath), entry.candidateIdentity);

/**
 * A registered original is kept. An unregistered one is removed from its final name, but only if it is still the very
 * file that was copied.
 */
function leftoversOfIntake(
  entry: PublicationJournalEntry,
  registration: StagingAnswer['registration'],
): readonly Leftover[] | null {
  const { candidatePath, candidateIdentity: recorded, finalPath, destinationIdentity, previousPath } = entry;
  const candidate = isNameTaken(candidatePath) ? [{ path: candidatePath, recorded }] : [];
  if (registration === 'found') return candidate;

  const final = captureArtifactPathIdentity(finalPath, { allowHardLinks: true });
  if (previousPath || !isSameFolder(final, destinationIdentity)) return null;
  if (isSameItem(final, recorded)) {
    const isWhole = lstatSync(finalPath).size === entry.sizeBytes;
    return registration === 'missing' && isWhole
      ? [{ path: finalPath, recorded, isOutput: true }, ...candidate]
      : null;
  }
  // A remaining candidate proves that nothing was published; without one, the final file's owner is unknown.
  return candidate.length || !final.exists ? candidate : null;
}

/** The output under its hidden name beside the final one. If it got that as well, the file has both names. */
export const findHiddenCopies = ({ entries }: PublicationJournalRecord): readonly Leftover[] =>
  entries
    .filter(({ entryType }) => !entryType)
    .map(({ candidatePath: path, candidateIdentity: recorded }) => ({ path, recorded }))
    .filter(({ path, recorded }) =>
      isSameItem(captureArtifactPathIdentity(path, { allowHardLinks: true }), recorded),
    );

/** Returns the number of bytes removed. */
export function removeLeftover(
  { path, recorded, isOutput = false }: Leftover,
  { allowHardLinks = isOutput } = {},
): number {
  const assertOwn = () => {
    const now = captureArtifactPathIdentity(path, { allowHardLinks });
    const isOwn = isSameFolder(now, recorded) && (!recorded.exists || isSameItem(now, recorded));
    if (now.exists && isOwn) return;
    throw new QelError('QEL_INTEGRITY_CANDIDATE_CHANGED', 'An unpublished candidate changed. It was kept.');
  };
  assertOwn();
  const { size } = lstatSync(path);
  removeFileSync(path, verifyOnRetry(assertOwn));
  return size;
}
