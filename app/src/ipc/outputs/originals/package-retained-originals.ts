/** The originals that a case keeps besides its evidence and photos: so far, the files of finalized statements. */
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import type { StatementEntry } from '../../../shared/packages/manifest.ts';
import { safeName, withoutTrailingDots } from '../../../shared/safe-name.ts';
import { revisionLabel, type StatementRecord } from '../../../shared/statements/statement-record.ts';
import { type CopiedFile, inspectFileIdentity, isInside } from '../../../utils/files/index.ts';
import { listRetainedFiles, resolveStatementArtifactPath } from '../../statements/artifact-paths.ts';
import { fitPackageEntryName } from '../entries/package-names.ts';
import { runSynchronousCheck } from '../export-guard.ts';
import type { ExportOriginalDescriptor } from './capture-types.ts';
import { toDisplayName } from './original-checks.ts';
import type { PackageOriginals } from './package-originals.ts';

export interface RetainedOriginalsRequest {
  readonly db: Pick<QelDb, 'getChangeStamp' | 'listStatements'>;
  readonly caseId: number;
  readonly dataRoot: string;
  /** The export's synchronous check of window, user and database. */
  readonly assertCurrent: () => unknown;
}

export interface PackageRetainedOriginals {
  /** One for each file, for `capturePackageOriginals`. */
  readonly descriptors: readonly (ExportOriginalDescriptor & { readonly sourcePath: string })[];
  readonly statements: readonly StatementRecord[];
  /** Throws if the records have changed. Reads them again only after a write to the database. */
  readonly assertCurrent: () => void;
}

/** Returns null for a name with nothing to show. */
export const retainedDisplayName = (name: string): string | null => toDisplayName(name.trim()).trim() || null;

/** Reads no file: a missing or changed one is found when the package copies it. */
export function collectPackageRetainedOriginals(request: RetainedOriginalsRequest): PackageRetainedOriginals {
  const { db, caseId, dataRoot } = request;
  const readStatements = () => db.listStatements(caseId).filter(({ status }) => status === 'finalized');
  // The stamp is taken first, so that a write during the read leads to another read.
  let acceptedStamp = db.getChangeStamp();
  const statements = readStatements();
  const identity = JSON.stringify(statements);
  const revisionId = sha256(identity);

  function assertCurrent(): void {
    runSynchronousCheck(request.assertCurrent);
    const stamp = db.getChangeStamp();
    if (stamp === acceptedStamp) return;
    if (JSON.stringify(readStatements()) !== identity) {
      throw new Error('Package retained records changed. Reload and try again.');
    }
    acceptedStamp = stamp;
  }

  const byFile = new Map<string, PackageRetainedOriginals['descriptors'][number]>();
  for (const statement of statements) {
    for (const { type, path, hash } of listRetainedFiles(statement)) {
      const sourcePath = resolveStatementArtifactPath(dataRoot, path);
      if (!isInside(join(dataRoot, 'statements', `case-${caseId}`), sourcePath)) {
        throw new Error('The Statement original is outside its managed case folder.');
      }
      inspectFileIdentity(sourcePath, { allowHardLinks: true }); // Refuses a link on the way.
      const earlier = byFile.get(sourcePath.toLowerCase());
      if (earlier && earlier.baseline.hash !== hash) {
        throw new Error('Retained originals have conflicting baselines.');
      }
      if (earlier) continue;
      byFile.set(sourcePath.toLowerCase(), {
        artifactId: `statement:${statement.id}:${type}`,
        caseId,
        revisionId,
        role: type,
        ownership: 'retained_case_artifact',
        sourcePath,
        displayName: retainedDisplayName(statement.originalName) ?? basename(sourcePath),
        baseline: { hash, origin: 'recorded_origin_unknown' },
      });
    }
  }
  assertCurrent();
  return { descriptors: [...byFile.values()], statements, assertCurrent };
}

export interface StatementStaging {
  readonly statements: readonly StatementRecord[];
  readonly dataRoot: string;
  readonly originals: Pick<PackageOriginals, 'sourceFor' | 'snapshotFor'>;
  /** The package's payload folder. */
  readonly exportDir: string;
  /** The package's copy, which passes its result to `acceptCopy`. */
  readonly copy: (source: string, destination: string) => Promise<Pick<CopiedFile, 'hash' | 'sizeBytes'>>;
}

/** Copies the statements' files into `Statements/`, and proves each copy equal to its checked original. */
export async function stageCapturedStatements(staging: StatementStaging): Promise<StatementEntry[]> {
  const { dataRoot, originals, exportDir, copy } = staging;
  const entries: StatementEntry[] = [];
  for (const statement of staging.statements) {
    const { id: statementId, statementLabel, revisionNumber } = statement;
    const directory = `Statements/${safeName(statementLabel)}/${revisionLabel(revisionNumber)}`;
    for (const { type, name, path } of listRetainedFiles(statement)) {
      const source = resolveStatementArtifactPath(dataRoot, path);
      await mkdir(join(exportDir, directory), { recursive: true });
      const filename = fitPackageEntryName({ directory, name: withoutTrailingDots(safeName(name)) });
      const relativePath = `${directory}/${filename}`;
      const { hash, sizeBytes } = await copy(originals.sourceFor(source), join(exportDir, relativePath));
      const snapshot = originals.snapshotFor(source);
      if (hash !== snapshot.hash || sizeBytes !== snapshot.sizeBytes) {
        throw new Error('Captured Statement copy did not match.');
      }
      const file = { type, filename, relativePath, sha256: hash, sizeBytes };
      entries.push({ statementId, statementLabel, revisionNumber, ...file, integrity: snapshot.result });
    }
  }
  return entries;
}
