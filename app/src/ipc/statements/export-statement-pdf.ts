import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { STATEMENT_DIALOG_CANCELED } from '../../shared/channels/statements.ts';
import { safeName } from '../../shared/safe-name.ts';
import { revisionLabel, type StatementRecord } from '../../shared/statements/statement-record.ts';
import type { Call } from '../access/call.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { captureExportOriginals } from '../outputs/originals/export-original-snapshots.ts';
import { auditExport, saveThenDispose } from '../outputs/saved-output-answer.ts';
import { artifactName, resolveStatementArtifactPath } from './artifact-paths.ts';

const WORDING = {
  cleanup: 'The Statement PDF was saved. Temporary-file cleanup is incomplete.',
  notSaved: 'Statement export cleanup is incomplete.',
};

const changed = () => new Error('The Statement or workspace changed. Reload and try again.');

/** Saves a copy of the retained PDF, if it still matches its recorded hash. The PDF is never printed again. */
export function exportStatementPdf(context: ExportContext, call: Call, statementId: number) {
  async function askAndSave(guard: ExportGuard) {
    const { db } = guard;
    const statement = db.requireStatement(statementId);
    if (statement.status !== 'finalized' || !statement.pdfRelativePath || !statement.pdfSha256) {
      throw new Error('Finalize the Statement before exporting its PDF.');
    }
    const sourcePath = resolveStatementArtifactPath(guard.dataDir, statement.pdfRelativePath);
    const caseRecord = db.getStatementCase(statement.caseId);
    const caseNo = caseRecord?.caseNo || `CASE-${statement.caseId}`;
    const destination = await showApprovedExportSaveDialogForEvent(context, call, {
      title: 'Export Statement PDF',
      defaultPath: safeName(`${caseNo}_${artifactName(statement, 'Statement')}`),
      filters: [{ name: 'PDF', extensions: ['pdf'] }],
    });
    if (!destination) return STATEMENT_DIALOG_CANCELED;

    function assertRecordsUnchanged(): void {
      const current = [db.getStatement(statementId), db.getStatementCase(statement.caseId)];
      if (!isDeepStrictEqual(current, [statement, caseRecord])) throw changed();
    }
    return saveVerifiedCopy(guard.withCheck(assertRecordsUnchanged), statement, sourcePath, destination);
  }
  return guardExport(context, call, askAndSave, changed);
}

async function saveVerifiedCopy(
  guard: ExportGuard,
  { id, caseId, statementLabel, revisionNumber, pdfSha256, pdfSizeBytes }: StatementRecord,
  sourcePath: string,
  destination: ApprovedDestination,
) {
  const artifactId = `statement:${id}`;
  const captures = await captureExportOriginals({
    ...guard,
    descriptors: [
      {
        artifactId,
        caseId,
        revisionId: `${id}:${revisionNumber}`,
        role: 'statement_pdf',
        ownership: 'retained_statement',
        sourcePath,
        baseline: { hash: pdfSha256, origin: 'recorded_origin_unknown' },
      },
    ],
    estimatedOutputBytes: 2 * (pdfSizeBytes ?? 0),
  });
  const fileName = basename(destination.filePath);
  const audit = auditExport(guard.db, () => ({
    caseId,
    message: `Statement PDF exported: ${statementLabel} ${revisionLabel(revisionNumber)}`,
    meta: { statementId: id, statementLabel, revisionNumber, sha256: pdfSha256, fileName },
  }));
  return saveThenDispose(captures, WORDING, async () => {
    const buffer = await captures.use(
      { selections: [{ artifactId, policy: 'strict_match' }] },
      ({ snapshots }) => readFile(snapshots[0]?.privatePath ?? ''),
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
