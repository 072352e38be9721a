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

/** A file that an ended operation has left outside its folder, and that nobody needs. */
export interface Leftover {
  readonly path: string;
  readonly recorded: ArtifactPathIdentity;
  /** It stands at a final name. The copy that it was made from may still be its second name. */
  readonly isOutput?: boolean;
}

interface Remains {
  readonly directory: string;
  readonly journal: PublicationJournalRecord;
  /** Proven build folders of the operation, which go as a whole. */
  readonly buildFolders: readonly string[];
  readonly registration: StagingAnswer['registration'];
}

/** What may go with an operation's folder; null when the folder must stay, since an output may have no record yet. */
export function findLeftovers(remains: Remains): readonly Leftover[] | null {
  const { journal } = remains;
  const found = journal.entries.map((entry) => {
    switch (journal.phase) {
      case 'declared':
      case 'abandoned':
        return ofUnpublished(entry, remains);
      case 'complete':
        return isSettled(entry) ? [] : null;
      default:
        if (isIntake(journal)) return ofIntake(entry, remains.registration);
        if (journal.phase === 'registered') return isSettled(entry) ? [] : null;
        return journal.phase === 'prepared' && isStillStaged(entry, remains) ? [] : null;
    }
  });
  return found.includes(null) ? null : found.flatMap((leftovers) => leftovers ?? []);
}

/** Whether neither a candidate nor a replaced output is left. */
export const isSettled = ({ candidatePath, previousPath }: PublicationJournalEntry): boolean =>
  !isNameTaken(candidatePath) && !(previousPath && isNameTaken(previousPath));

/** Whatever stands at the final name was put there by a later attempt or by somebody else. */
function ofUnpublished(entry: PublicationJournalEntry, remains: Remains): readonly Leftover[] | null {
  const { candidatePath: path, candidateIdentity: recorded, previousPath } = entry;
  if (previousPath && isNameTaken(previousPath)) return null;
  if (!isNameTaken(path)) return [];
  if (entry.entryType) return isInBuildFolder(entry, remains) ? [] : null;
  if (isDescendantPath(remains.directory, path)) return [];
  return CANDIDATE_NAME.test(basename(path)) ? [{ path, recorded }] : null;
}

const isInBuildFolder = ({ candidatePath }: PublicationJournalEntry, { buildFolders }: Remains): boolean =>
  buildFolders.some((folder) => isDescendantPath(folder, candidatePath));

/** A folder that is where it was built never got its final name. */
const isStillStaged = (entry: PublicationJournalEntry, remains: Remains): boolean =>
  entry.entryType === 'directory' &&
  isInBuildFolder(entry, remains) &&
  isSameItem(captureArtifactPathIdentity(entry.candidatePath), entry.candidateIdentity);

/**
 * An original is there, whole and registered, or it was never there: without its registration it goes from its final
 * name, too, if it still is the very file that was copied.
 */
function ofIntake(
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
  // A copy that still waits was never published; without it, nobody knows whose file this is.
  return candidate.length || !final.exists ? candidate : null;
}

/** Answers the size of what it has removed. */
export function removeLeftover({ path, recorded, isOutput = false }: Leftover): number {
  const assertOwn = () => {
    const now = captureArtifactPathIdentity(path, { allowHardLinks: isOutput });
    const isOwn = isSameFolder(now, recorded) && (!recorded.exists || isSameItem(now, recorded));
    if (now.exists && isOwn) return;
    throw new QelError('QEL_INTEGRITY_CANDIDATE_CHANGED', 'An unpublished candidate changed. It was kept.');
  };
  assertOwn();
  const { size } = lstatSync(path);
  removeFileSync(path, verifyOnRetry(assertOwn));
  return size;
}
