/** The files of a case's finalized statements, as every package holds them. */
import { mkdir } from 'node:fs/promises';
import { join, posix } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { StatementEntry } from '../../shared/packages/manifest.ts';
import { safeName, withoutTrailingDots } from '../../shared/safe-name.ts';
import { revisionLabel, type StatementRecord } from '../../shared/statements/statement-record.ts';
import { type CopiedFile, isInside } from '../../utils/files/index.ts';
import { buildManagedStatementCaseDirectory } from '../../utils/storage/managed-storage.ts';
import { fitPackageEntryName } from '../outputs/entries/package-names.ts';
import type { PackageOriginals } from '../outputs/originals/package-originals.ts';
import type { RetainedArea, RetainedFile } from '../outputs/originals/package-retained-originals.ts';
import { artifactName, resolveStatementArtifactPath } from './artifact-paths.ts';

/**
 * Carries the whole statement record with the file, so that staging can build the folder and the
 * manifest entry without going back to the database.
 */
export interface RetainedStatementFile extends RetainedFile {
  readonly statement: StatementRecord;
  readonly role: StatementEntry['type'];
  /** Its name in a package. */
  readonly name: string;
}

/**
 * Gives the collector its two steps for statements: reading the finalized records, then turning
 * those same records into files. One record yields up to three files.
 */
export function retainStatements({
  db,
  caseId,
  dataRoot,
}: {
  readonly db: Pick<QelDb, 'listStatements'>;
  readonly caseId: number;
  readonly dataRoot: string;
}): RetainedArea<readonly StatementRecord[], RetainedStatementFile> {
  const caseFolder = buildManagedStatementCaseDirectory(dataRoot, caseId);

  // A stored path has to resolve inside this case's own folder. A record that points into another
  // case's folder therefore stops the listing, instead of bringing that file into the package.
  function locate(path: string): string {
    const sourcePath = resolveStatementArtifactPath(dataRoot, path);
    if (isInside(caseFolder, sourcePath)) return sourcePath;
    throw new Error('The Statement original is outside its managed case folder.');
  }

  return {
    readRecords: () => db.listStatements(caseId).filter(({ status }) => status === 'finalized'),
    // The stored `path` is dropped here and replaced by the resolved `sourcePath`. The id joins
    // statement and role, as in `statement:7:statement_pdf`, and stays unique because a statement
    // has at most one file of each role.
    listFiles: (statements) =>
      statements.flatMap((statement) =>
        filesOf(statement).map(({ path, ...file }) => ({
          ...file,
          statement,
          artifactId: `statement:${statement.id}:${file.role}`,
          sourcePath: locate(path),
          originalName: statement.originalName,
        })),
      ),
  };
}

function filesOf(statement: StatementRecord) {
  const { pdfRelativePath, pdfSha256, originalRelativePath, originalSha256 } = statement;
  // Without a recorded name the last part of the stored path serves:
  // `statements/case-1/originals/a.txt` gives `a.txt`. Both are empty when there is no original,
  // and the filter below then drops that file.
  const originalName = statement.originalName || posix.basename(originalRelativePath);
  const files = [
    {
      role: 'statement_pdf',
      name: artifactName(statement, 'Statement'),
      path: pdfRelativePath,
      hash: pdfSha256,
    },
    {
      role: 'statement_original',
      name: `Original_${originalName}`,
      path: originalRelativePath,
      hash: originalSha256,
    },
    {
      role: 'statement_signed_copy',
      name: artifactName(statement, 'Signed'),
      path: statement.signedCopyRelativePath,
      hash: statement.signedCopySha256,
    },
  ] as const;
  return files.filter(({ path }) => path);
}

/**
 * `sourcePath` of each file is the key into `originals`, so the files and the originals must come
 * from the same collection.
 */
export interface StatementStaging {
  readonly files: readonly RetainedStatementFile[];
  readonly originals: Pick<PackageOriginals, 'sourceFor' | 'snapshotFor'>;
  /** The package's payload folder. */
  readonly exportDir: string;
  /** The package's copy, which passes its result to `acceptCopy`. */
  readonly copy: (source: string, destination: string) => Promise<Pick<CopiedFile, 'hash' | 'sizeBytes'>>;
}

/** Copies the files into `Statements/`, and proves each copy equal to its checked original. */
export async function stageCapturedStatements({
  files,
  originals,
  exportDir,
  copy,
}: StatementStaging): Promise<StatementEntry[]> {
  const entries: StatementEntry[] = [];
  // One file at a time, so the entries keep the order of `files`. The list is returned only if
  // every copy matched.
  for (const { statement, role: type, name, sourcePath } of files) {
    const { id: statementId, statementLabel, revisionNumber } = statement;
    // Revision 1 of STM-001 goes to `Statements/STM-001/R01`. The "/" is kept for the manifest,
    // and `join` makes the path on disk.
    const directory = `Statements/${safeName(statementLabel)}/${revisionLabel(revisionNumber)}`;
    await mkdir(join(exportDir, directory), { recursive: true });
    const filename = fitPackageEntryName({ directory, name: withoutTrailingDots(safeName(name)) });
    const relativePath = `${directory}/${filename}`;
    // Reads the captured original that `originals` holds for this path, which is why altering that
    // one makes staging fail.
    const { hash, sizeBytes } = await copy(originals.sourceFor(sourcePath), join(exportDir, relativePath));
    const snapshot = originals.snapshotFor(sourcePath);
    if (hash !== snapshot.hash || sizeBytes !== snapshot.sizeBytes) {
      throw new Error('Captured Statement copy did not match.');
    }
    const file = { type, filename, relativePath, sha256: hash, sizeBytes };
    // `sha256` and `sizeBytes` are those of the copy. `integrity` is the result that the snapshot
    // already holds; the comparison above can only throw, and leaves no trace in the entry.
    entries.push({ statementId, statementLabel, revisionNumber, ...file, integrity: snapshot.result });
  }
  return entries;
}
