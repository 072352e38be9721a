/**
 * Statement files lie under `statements/case-<id>/` of the data folder: attached originals in `originals/`, and each
 * revision's PDF and signed copy in `STM-<nnn>/R<nn>/`. Records name them relative to the data folder, with "/".
 */
import { posix, relative, resolve } from 'node:path';
import { revisionLabel, type StatementRecord } from '../../shared/statements/statement-record.ts';
import { isInside } from '../../utils/files/index.ts';

/** "STM-004_R01_Statement.pdf". */
export const artifactName = (statement: StatementRecord, kind: 'Statement' | 'Signed'): string =>
  `${statement.statementLabel}_${revisionLabel(statement.revisionNumber)}_${kind}.pdf`;

/** The files that a revision has, each with the name it gets in an export. */
export function listRetainedFiles(statement: StatementRecord) {
  const { pdfRelativePath, pdfSha256, originalRelativePath, originalSha256 } = statement;
  const originalName = statement.originalName || posix.basename(originalRelativePath);
  const files = [
    {
      type: 'statement_pdf',
      name: artifactName(statement, 'Statement'),
      path: pdfRelativePath,
      hash: pdfSha256,
    },
    {
      type: 'statement_original',
      name: `Original_${originalName}`,
      path: originalRelativePath,
      hash: originalSha256,
    },
    {
      type: 'statement_signed_copy',
      name: artifactName(statement, 'Signed'),
      path: statement.signedCopyRelativePath,
      hash: statement.signedCopySha256,
    },
  ] as const;
  return files.filter(({ path }) => path);
}

export function resolveStatementArtifactPath(dataDir: string, relativePath: string): string {
  const path = resolve(dataDir, relativePath.replaceAll('\\', '/'));
  if (!isInside(dataDir, path)) throw new Error('Statement artifact path escapes managed storage.');
  return path;
}

export const relativeArtifactPath = (dataDir: string, filePath: string): string =>
  relative(dataDir, resolveStatementArtifactPath(dataDir, filePath)).replaceAll('\\', '/');
