/** Checks a statement's attached original against the size and hash that were recorded when it came in. */
import { lstatSync } from 'node:fs';
import { isAbsolute, relative, sep } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import {
  type FileIdentityRecord,
  hashFileWithWorker,
  inspectFileIdentity,
  isFileUnchanged,
  type VerifiedFile,
} from '../../utils/files/index.ts';
import { buildManagedStatementCaseDirectory } from '../../utils/storage/managed-storage.ts';
import { resolveStatementArtifactPath } from './artifact-paths.ts';

/** The original as one finalization first found it. Every later check of that finalization compares with it. */
export interface StatementOriginalSnapshot extends VerifiedFile {
  /**
   * Taken once, when the snapshot is made. `assertOriginalSnapshot` holds the file against it from
   * then on.
   */
  readonly identity: FileIdentityRecord;
}

/**
 * Shared by the refusals for a missing, changed or wrongly hashed file, which sets them apart from
 * the plain errors about a bad record or place.
 */
const CHANGED = 'QEL_STATEMENT_ORIGINAL_CHANGED';

/** Returns null for an authored statement, which has no original. */
export async function verifyStatementOriginal(
  statement: StatementRecord,
  dataDir: string,
): Promise<StatementOriginalSnapshot | null> {
  const { originalRelativePath: storedPath, originalSizeBytes: sizeBytes } = statement;
  // An authored statement must have neither a path nor a hash. Either one contradicts its source
  // kind, so it is refused rather than ignored.
  if (statement.sourceKind !== 'attached') {
    if (storedPath || statement.originalSha256)
      throw new Error('Statement original provenance is inconsistent.');
    return null;
  }
  const sha256 = normalizeSha256(statement.originalSha256);
  // Zero is a valid size, that of an empty original. Null, a negative number or a fraction is not.
  const hasSize = sizeBytes !== null && Number.isSafeInteger(sizeBytes) && sizeBytes >= 0;
  if (!sha256 || !hasSize || !storedPath || isAbsolute(storedPath)) {
    throw new Error('Attached Statement original baseline is missing or invalid. Finalization was stopped.');
  }
  const path = resolveStatementArtifactPath(dataDir, storedPath);
  // The place is judged from the case folder down, so a path that leads out of it begins with `..`
  // and fits neither pattern.
  if (
    !isPlaceForOriginal(
      statement,
      relative(buildManagedStatementCaseDirectory(dataDir, statement.caseId), path),
    )
  ) {
    throw new Error('The retained Statement original is outside its managed Statement storage.');
  }
  // `lstat` doesn't follow a symbolic link, so a link fails the `isFile` check even if it leads to
  // a regular file.
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (!stats)
    throw new QelError(CHANGED, 'The retained Statement original is missing. Finalization was stopped.');
  if (!stats.isFile()) throw new Error('The retained Statement original must be a regular file.');
  const snapshot = { path, sha256, sizeBytes, identity: inspectFileIdentity(path) };
  // A wrong size is refused here, before the whole file is read for its hash.
  if (stats.size !== sizeBytes)
    throw new Error('The retained Statement original size does not match its baseline.');
  await rehashOriginal(snapshot);
  return snapshot;
}

/** `originals/<file>`, or the folder of this or an earlier revision of the same statement. */
function isPlaceForOriginal(
  { statementLabel, revisionNumber }: StatementRecord,
  pathInCase: string,
): boolean {
  const segments = pathInCase.split(sep);
  if (segments.length === 2) return segments[0] === 'originals';
  // `R02` gives 2. Another name gives NaN, which fails both comparisons below. For revision 2, R01
  // and R02 are accepted and R03 is not.
  const revision = Number(/^R(\d+)$/.exec(segments[1] ?? '')?.[1]);
  return (
    segments.length === 3 && segments[0] === statementLabel && revision >= 1 && revision <= revisionNumber
  );
}

/**
 * Hashing is awaited, so the file could be replaced meanwhile. Checking the identity before and
 * after ties the hash to the file that was first found.
 */
export async function rehashOriginal(snapshot: StatementOriginalSnapshot): Promise<void> {
  assertOriginalSnapshot(snapshot);
  const hash = await hashFileWithWorker(snapshot.path);
  assertOriginalSnapshot(snapshot);
  if (hash === snapshot.sha256) return;
  throw new QelError(
    CHANGED,
    'The retained Statement original failed its integrity check. Finalization was stopped.',
  );
}

export function assertOriginalSnapshot({ identity }: StatementOriginalSnapshot): void {
  if (isFileUnchanged(identity)) return;
  throw new QelError(CHANGED, 'The retained Statement original changed. Finalization was stopped.');
}
