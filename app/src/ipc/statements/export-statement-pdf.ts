/*
 * Exports a finalized statement as a PDF to a place the user picks. The records are read before
 * the save dialog and compared again through the guard afterwards, so the export is tied to the
 * state the user started from. The retained files are then captured as snapshots and checked
 * against their recorded hashes, and either the retained PDF or a new print is published together
 * with an audit entry. The captures are handed to `saveThenDispose`, which wraps the whole save.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { STATEMENT_DIALOG_CANCELED } from '../../shared/channels/statements.ts';
import { safeName } from '../../shared/safe-name.ts';
import { revisionName, type StatementRecord } from '../../shared/statements/statement-record.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { Call } from '../access/call.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { captureExportOriginals } from '../outputs/originals/export-original-snapshots.ts';
import { auditExport, saveThenDispose } from '../outputs/saved-output-answer.ts';
import type { PdfPrinter } from '../reports/pdf-printer.ts';
import { artifactName, resolveStatementArtifactPath } from './artifact-paths.ts';
import { printStatement } from './statement-pdf-builder.ts';

const WORDING = {
  cleanup: 'The Statement PDF was saved. Temporary-file cleanup is incomplete.',
  notSaved: 'Statement export cleanup is incomplete.',
};

/**
 * Serves both the comparison of records below and `guardExport`, so the user gets one message for
 * either kind of change.
 */
const changed = () => new Error('The Statement or workspace changed. Reload and try again.');

type Context = ExportContext & { readonly printer: Pick<PdfPrinter, 'printHtml'> };

/**
 * Saves a copy of the retained PDF, if it still matches its recorded hash. That was printed before anyone could sign it
 * on paper, so a revision with a signed copy gets a new print that names this copy.
 */
export function exportStatementPdf(context: Context, call: Call, statementId: number) {
  async function askAndSave(guard: ExportGuard) {
    const { db } = guard;
    const statement = db.requireStatement(statementId);
    if (statement.status !== 'finalized' || !statement.pdfRelativePath || !statement.pdfSha256) {
      throw new Error('Finalize the Statement before exporting its PDF.');
    }
    const caseRecord = db.getStatementCase(statement.caseId);
    if (!caseRecord) throw new Error('Statement case not found.');
    // A case without a number falls back to its id: case 12 suggests
    // "CASE-12_STM-004_R01_Statement.pdf" before `safeName` is applied.
    const caseNo = caseRecord.caseNo || `CASE-${statement.caseId}`;
    const destination = await showApprovedExportSaveDialogForEvent(context, call, {
      title: 'Export Statement PDF',
      defaultPath: safeName(`${caseNo}_${artifactName(statement, 'Statement')}`),
      filters: [{ name: 'PDF', extensions: ['pdf'] }],
    });
    if (!destination) return STATEMENT_DIALOG_CANCELED;

    function assertRecordsUnchanged(): void {
      // Reads both records again and compares them by content, since a second read need not give
      // the same objects. A statement or case that has gone missing also counts as changed.
      const current = [db.getStatement(statementId), db.getStatementCase(statement.caseId)];
      if (!isDeepStrictEqual(current, [statement, caseRecord])) throw changed();
    }
    // Only a function at this point: printing waits until the retained files have been captured.
    // The settings are read then, while the statement and case are the ones that the guard holds
    // to be unchanged.
    const print = () => {
      const settingsSnapshot = db.getSettings();
      return printStatement(context.printer, {
        caseRecord,
        statement,
        generatedAt: isoNow(),
        settingsSnapshot,
      });
    };
    // From here on the guard carries the record comparison too, so the steps that are given it
    // need no separate check.
    return saveVerified(
      guard.withCheck(assertRecordsUnchanged),
      statement,
      destination,
      statement.signedCopySha256 ? print : undefined,
    );
  }
  return guardExport(context, call, askAndSave, changed);
}

/** Saves the retained PDF, or what `print` returns. Both need every retained file as it was recorded. */
async function saveVerified(
  guard: ExportGuard,
  statement: StatementRecord,
  destination: ApprovedDestination,
  print?: () => Promise<Uint8Array>,
) {
  const { id, caseId, statementLabel, revisionNumber, pdfSha256, pdfSizeBytes } = statement;
  // Describes a retained file for the capture. `artifactId` is also the key by which the file is
  // selected further down, so the two must agree.
  const retained = (role: string, path: string, hash: string) => ({
    artifactId: `statement:${id}:${role}`,
    caseId,
    revisionId: `${id}:${revisionNumber}`,
    role,
    ownership: 'retained_statement',
    sourcePath: resolveStatementArtifactPath(guard.dataDir, path),
    baseline: { hash, origin: 'recorded_origin_unknown' },
  });
  // The PDF goes in first. Without a new print it is the sole descriptor, and its snapshot is the
  // one that is read below.
  const descriptors = [retained('statement_pdf', statement.pdfRelativePath, pdfSha256)];
  if (print) {
    const { signedCopyRelativePath, signedCopySha256 } = statement;
    descriptors.push(retained('statement_signed_copy', signedCopyRelativePath, signedCopySha256));
  }
  // The estimate is twice the PDF's size: 300,000 bytes count as 600,000. An unknown size counts
  // as 0.
  const captures = await captureExportOriginals({
    ...guard,
    descriptors,
    estimatedOutputBytes: 2 * (pdfSizeBytes ?? 0),
  });
  const fileName = basename(destination.filePath);
  const audit = auditExport(guard.db, () => ({
    caseId,
    message: `Statement PDF exported: ${revisionName(statement)}`,
    meta: { statementId: id, statementLabel, revisionNumber, sha256: pdfSha256, fileName },
  }));
  return saveThenDispose(captures, WORDING, async () => {
    // With `print` set, its promise is the result, and a print that fails rejects instead of
    // falling back to the retained PDF, because `??` only replaces null or undefined. Otherwise
    // the bytes come from the private snapshot, not from the managed file, which could change
    // after the check.
    const buffer = await captures.use(
      { selections: descriptors.map(({ artifactId }) => ({ artifactId, policy: 'strict_match' })) },
      ({ snapshots }) => print?.() ?? readFile(snapshots[0]?.privatePath ?? ''),
    );
    return publishGeneratedExport({
      ...destination,
      guard,
      buffer,
      kind: 'statement_pdf',
      caseId,
      captures,
      audit,
    });
  });
}
