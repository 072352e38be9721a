/*
 * Copies the files of a case's finalized statement revisions into an export folder, and returns an
 * entry with the name, size and hash of each copy. The statement record says which files there
 * are; each is read from managed storage, hashed while it is copied, and compared with its
 * recorded hash. The first missing or differing file ends the export with an error, so a returned
 * list holds only copies that matched.
 */
import { existsSync } from 'node:fs';
import { join, posix } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import { revisionLabel, type StatementRecord } from '../../shared/statements/statement-record.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { copyFileAndHashWithWorker, removeFileIfExists } from '../../utils/files/index.ts';
import { cleanSegment } from '../../utils/storage/managed-storage.ts';
import { fitPackageEntryName } from '../packages/package-names.ts';
import { artifactName, resolveStatementArtifactPath } from './artifact-paths.ts';

/**
 * One copied file. The statement id and the type together tell entries apart, since a revision has
 * at most one file of each type.
 */
export interface StatementExportEntry {
  readonly statementId: number;
  readonly statementLabel: string;
  readonly revisionNumber: number;
  readonly type: 'statement_pdf' | 'statement_original' | 'statement_signed_copy';
  readonly filename: string;
  /** From the export folder, with "/". */
  readonly relativePath: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

interface CaseExport {
  readonly db: Pick<QelDb, 'listStatements'>;
  readonly dataDir: string;
  readonly caseId: number;
  readonly exportDir: string;
}

/** The files that a revision has, each with the name it gets in an export. */
export function listRetainedFiles(statement: StatementRecord) {
  const { pdfRelativePath, pdfSha256, originalRelativePath, originalSha256 } = statement;
  // An original without a recorded name goes by the last part of its stored path.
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

/** Copies the files of a case's finalized revisions into `Statements/`. Refuses one that is missing or changed. */
export async function stageStatementCaseExport({
  db,
  dataDir,
  caseId,
  exportDir,
}: CaseExport): Promise<StatementExportEntry[]> {
  const entries: StatementExportEntry[] = [];
  for (const statement of db.listStatements(caseId).filter(({ status }) => status === 'finalized')) {
    const { id: statementId, statementLabel, revisionNumber } = statement;
    const directory = `Statements/${statementLabel}/${revisionLabel(revisionNumber)}`;
    // A file with no recorded hash has nothing to be compared with, so it gets neither a copy nor
    // an entry.
    for (const { type, name, path, hash } of listRetainedFiles(statement).filter((file) => file.hash)) {
      const source = resolveStatementArtifactPath(dataDir, path);
      // Checked before the copy, so that the error names the statement and the kind of file.
      if (!existsSync(source)) throw new Error(`${statementLabel} ${type} is missing.`);
      const filename = fitPackageEntryName({ directory, name: cleanSegment(name) });
      const relativePath = `${directory}/${filename}`;
      const {
        hash: sha256,
        sizeBytes,
        destPath,
      } = await copyFileAndHashWithWorker(source, join(exportDir, relativePath));
      // The recorded hash is normalized first, so that a mere difference in notation doesn't count
      // as a changed file.
      if (sha256 !== normalizeSha256(hash)) {
        // The copy is already in the export folder when the mismatch is found, so it is removed
        // before the error goes out.
        removeFileIfExists(destPath);
        throw new Error(`${statementLabel} ${type} no longer matches its recorded SHA-256 hash.`);
      }
      entries.push({
        statementId,
        statementLabel,
        revisionNumber,
        type,
        filename,
        relativePath,
        sizeBytes,
        sha256,
      });
    }
  }
  return entries;
}
