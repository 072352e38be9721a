/**
 * Statement files lie under `statements/case-<id>/` of the data folder: attached originals in `originals/`, and each
 * revision's PDF and signed copy in `STM-<nnn>/R<nn>/`. Records name them relative to the data folder, with "/".
 */
import { relative, resolve } from 'node:path';
import { revisionLabel, type StatementRecord } from '../../shared/statements/statement-record.ts';
import { isInside } from '../../utils/files/index.ts';

/** "STM-004_R01_Statement.pdf". */
export const artifactName = (statement: StatementRecord, kind: 'Statement' | 'Signed'): string =>
  `${statement.statementLabel}_${revisionLabel(statement.revisionNumber)}_${kind}.pdf`;

export function resolveStatementArtifactPath(dataDir: string, relativePath: string): string {
  const path = resolve(dataDir, relativePath.replaceAll('\\', '/'));
  if (!isInside(dataDir, path)) throw new Error('Statement artifact path escapes managed storage.');
  return path;
}

export const relativeArtifactPath = (dataDir: string, filePath: string): string =>
  relative(dataDir, resolveStatementArtifactPath(dataDir, filePath)).replaceAll('\\', '/');
