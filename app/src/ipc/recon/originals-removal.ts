/**
 * Removes logs, videos and whole sessions together with their originals.
 *
 *   Phase                                   After a crash here, the next open …
 *   1. delete the rows, write the journal   finds the rows: deletes the journal once its writer is gone; nothing else
 *   2. commit, flushed                      finds no rows: deletes the files that the journal names
 *   3. delete the files                     the same, for the files that are left
 *   4. delete the journal                   has nothing to do
 */
import { readdirSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { RemovedOriginals } from '../../db/recon/removed-originals.ts';
import { countOf } from '../../shared/text.ts';
import { readId, readList, readText } from '../../shared/values/read.ts';
import { mayHaveCommitted } from '../../utils/commit-failure.ts';
import { deleteUnused, isInside, removeEmptyFolderSync, removeFileSync } from '../../utils/files/index.ts';
import {
  buildManagedReconCaseDirectory,
  validateCanonicalManagedPath,
} from '../../utils/storage/managed-storage.ts';
import {
  auditWarning,
  discardJournal,
  settleJournals,
  writeJournal,
} from '../workspace/recovery/journal-files.ts';

interface Place {
  readonly db: QelDb;
  readonly dataDir: string;
}

interface Cleanup {
  /** Still there, because the delete failed. */
  readonly retained: readonly string[];
  /** Left alone, because they lie elsewhere than in the folder of their case. */
  readonly foreign: readonly string[];
}

/** Returns a warning for the user if the rows are gone but a file is still there, else ''. */
export function removeWithOriginals(
  { db, dataDir, actor }: Place & { readonly actor: string },
  removeRows: () => RemovedOriginals,
): string {
  let journalPath = '';
  let removed: RemovedOriginals;
  try {
    removed = db.runDurableTransaction(() => {
      const originals = removeRows();
      journalPath = writeJournal(dataDir, 'recon-remove', originals);
      return originals;
    });
  } catch (error) {
    // In doubt the journal stays: the next open sees whether the rows are gone.
    if (journalPath && !mayHaveCommitted(error)) discardJournal(journalPath);
    throw error;
  }

  const { caseId } = removed;
  const { retained, foreign } = removeOriginals({ db, dataDir }, removed);
  const warnings: string[] = [];
  function warn(message: string, files: readonly string[]): void {
    warnings.push(message);
    auditWarning(db, {
      caseId,
      actor,
      message: `Removed from a reconstruction. ${message}`,
      meta: { files },
    });
  }
  if (foreign.length) {
    const files = countOf(foreign.length, 'file');
    warn(`Not deleted: ${files} outside the case's own folder for originals.`, foreign);
  }
  if (retained.length) {
    const originals = countOf(retained.length, 'original');
    warn(`${originals} could not be deleted yet. The next start tries again.`, retained);
  } else discardJournal(journalPath);
  return warnings.join(' ');
}

/** Finishes or gives up every removal that was interrupted. */
export function reconcileReconRemovals(db: QelDb, dataDir: string): void {
  const review = 'Reconstruction removal cleanup requires administrator review.';
  settleJournals(db, dataDir, 'recon-remove', review, ({ journalPath, record, isWriterGone }) => {
    const [caseId, paths] = [readId(record.caseId), readList(record.paths).map(readText)];
    if (record.version !== 1 || record.kind !== 'recon-remove' || !caseId) {
      throw new Error('Reconstruction removal journal has an unsupported format.');
    }
    // Its writer may be about to commit.
    if (!isWriterGone && paths.some(db.isReconFileRecorded)) return;
    const { retained } = removeOriginals({ db, dataDir }, { caseId, paths });
    if (retained.length) throw new Error(`${countOf(retained.length, 'original')} could not be deleted.`);
    removeFileSync(journalPath);
  });
}

/**
 * Deletes only what lies in the case's own folder, with no link on the way: earlier versions left originals where the
 * user had them, and whoever can write into the database could name any file. Such a file isn't even looked at, since
 * Windows signs in to the server that a path names.
 */
function removeOriginals({ db, dataDir }: Place, { caseId, paths }: RemovedOriginals): Cleanup {
  const caseFolder = buildManagedReconCaseDirectory(dataDir, caseId);
  const files = [...new Set(paths.filter((path) => path.trim()).map((path) => resolve(path)))];
  const ours = files.filter(
    (path) => isInside(caseFolder, path) && validateCanonicalManagedPath(dataDir, path).ok,
  );
  const { removed, retained } = deleteUnused({ files: ours }, dataDir, db.isReconFileRecorded);
  for (const folder of new Set(removed.map((path) => dirname(path)))) {
    if (folder !== caseFolder) removeIfEmpty(folder);
  }
  const foreign = files.filter((path) => !ours.includes(path) && !db.isReconFileRecorded(path));
  return { retained, foreign };
}

/** Each import has a folder of its own. */
function removeIfEmpty(folder: string): void {
  try {
    if (!readdirSync(folder).length) removeEmptyFolderSync(folder);
  } catch {
    // An empty folder tells nobody anything.
  }
}
