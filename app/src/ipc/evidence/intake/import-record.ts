/**
 * Remembers which files an import is taking in, so that the next start can say which of them are missing.
 *
 *   Phase                       After a crash here, the next open …
 *   1. write the journal        names every file as missing
 *   2. take in the files        names those without an intake row of this import
 *   3. log the files left out   finds them missing, too, and names them once more
 *   4. delete the journal       has nothing to do
 */
import type { QelDb } from '../../../db/qel-db.ts';
import { countOf } from '../../../shared/text.ts';
import { readId, readList, readText } from '../../../shared/values/read.ts';
import { removeFileSync } from '../../../utils/files/index.ts';
import {
  discardJournal,
  type FoundJournal,
  settleJournals,
  writeJournal,
} from '../../workspace/recovery/journal-files.ts';
import type { ImportTarget } from './import-target.ts';
import { leftOutRows } from './left-out-files.ts';
import type { SelectedFile } from './selected-files.ts';

interface BeginningImport {
  readonly dataDir: string;
  readonly importId: string;
  readonly target: Pick<ImportTarget, 'caseId' | 'actor'>;
}

export function beginImportRecord(
  { dataDir, importId, target: { caseId, actor } }: BeginningImport,
  files: readonly SelectedFile[],
) {
  const names = files.map(({ originalName }) => originalName);
  const journalPath = writeJournal(dataDir, 'evidence-import', { importId, caseId, actor, names });
  return { end: () => void discardJournal(journalPath) };
}

/** Writes the end of every import that was cut off into its case's log, and keeps it for the user whose import it was. */
export function reconcileImportJournals(db: QelDb, dataDir: string): void {
  const review = 'An interrupted import could not be examined.';
  settleJournals(db, dataDir, 'evidence-import', review, (journal) => {
    if (!journal.isWriterGone) return;
    recordCutOff(db, journal);
    removeFileSync(journal.journalPath);
  });
}

function recordCutOff(db: QelDb, { record }: FoundJournal): void {
  const [caseId, importId, actor] = [
    readId(record.caseId),
    readText(record.importId),
    readText(record.actor),
  ];
  const caseNo = db.getCaseNo(caseId);
  if (caseNo === null) return; // Purged since.
  const names = readList(record.names).map(readText);
  const imported = new Set(db.listImportedPlaces(caseId, importId));
  const missing = names.filter((_name, index) => !imported.has(index + 1));
  if (!missing.length) return;
  const message = `File import cut off. ${imported.size} of ${names.length} files came in.`;
  const reason = 'The import was cut off.';
  db.runImmediateTransaction(() => {
    db.addLog({
      level: 'Warning',
      category: 'Intake',
      caseId,
      actor,
      message,
      meta: { importId, importedCount: imported.size, missingCount: missing.length },
    });
    const files = missing.map((originalName) => ({ originalName, reason }));
    for (const row of leftOutRows(files)) db.addLog({ ...row, caseId, actor });
    db.keepEndedWork(actor, [
      {
        operationId: '',
        title: `Importing files into ${caseNo}`,
        hasFailed: true,
        outcome: `Cut off: ${imported.size} of ${countOf(names.length, 'file')} came in.`,
        details: ['The case log names the missing files. Import them again.'],
      },
    ]);
  });
}
