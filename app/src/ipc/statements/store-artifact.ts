/**
 * How a revision gets its PDF or its signed copy. The steps, and what a crash leaves after each:
 *
 * 1. Reserve the final name. The next attempt takes over the lock of a process that has ended.
 * 2. Write a hidden candidate beside the final name and hash it. A leftover candidate is never used.
 * 3. Rename the candidate to the final name. The next attempt moves that unregistered file into `_recovery`.
 * 4. Hash the file again and record it in one durable transaction. After the commit the file never changes.
 */
import { dirname, join } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  type FileIdentityRecord,
  flagsOf,
  flushFolder,
  isFileUnchanged,
  isInside,
  markFailure,
  protectOriginal,
  registerVerifiedFiles,
  removeOwnedDestination,
  renamePathSync,
  type VerifiedFile,
} from '../../utils/files/index.ts';
import {
  buildManagedStatementRevisionDirectory,
  ensureManagedDirectory,
} from '../../utils/storage/managed-storage.ts';
import { relativeArtifactPath } from './artifact-paths.ts';
import { withArtifactReservation } from './artifact-reservation.ts';
import type { StatementAuthority } from './fresh-authority.ts';

interface Baseline {
  readonly sha256: string;
  readonly sizeBytes: number;
}

/** The finished file under its temporary name, as it was when it was hashed. */
export interface Candidate extends Baseline {
  readonly file: FileIdentityRecord;
}

export interface CandidatePlace {
  readonly finalPath: string;
  /** Call it after every await, before writing into the folder. */
  assertReserved(): void;
  /** Call it as soon as the candidate exists, so that a failure removes it. */
  own(candidate: ArtifactPathIdentity): void;
}

interface Artifact {
  readonly name: string;
  /** Throws unless the stored revision may still get this file. Runs between all steps. */
  assertEligible(): void;
  createCandidate(place: CandidatePlace): Promise<Candidate>;
  /** The refusal for a candidate that changed after it was hashed. */
  readonly changedMessage: string;
  /** Other files that must match their baselines at the commit. */
  readonly reliesOn?: readonly VerifiedFile[];
  register(stored: Baseline & { readonly relativePath: string; readonly actor: string }): StatementRecord;
}

/** Every save raises `editVersion`, so these fields also show a change of content. */
const ORIGINAL_FIELDS = [
  'caseId',
  'statementNumber',
  'revisionNumber',
  'editVersion',
  'status',
  'sourceKind',
  'originalRelativePath',
  'originalName',
  'originalMime',
  'originalSizeBytes',
  'originalSha256',
  'previousPdfSha256',
] as const;

export const statementChanged = (): Error =>
  new QelError(
    'QEL_STATEMENT_EDIT_CONFLICT',
    'Statement changed before finalization. Reload it and try again.',
  );

/** Reads the revision again and returns it. Refuses one that has changed, or whose case has been archived. */
export function assertStatementUnchanged(
  { db }: StatementAuthority,
  first: StatementRecord,
): StatementRecord {
  const current = db.getStatement(first.id);
  if (!current || ORIGINAL_FIELDS.some((field) => current[field] !== first[field])) throw statementChanged();
  db.assertCaseMutable(current.caseId);
  return current;
}

export function storeStatementArtifact(
  authority: StatementAuthority,
  { caseId, statementNumber, revisionNumber }: StatementRecord,
  artifact: Artifact,
): Promise<StatementRecord> {
  const directory = buildManagedStatementRevisionDirectory(
    authority.dataDir,
    caseId,
    statementNumber,
    revisionNumber,
  );
  const folder = captureArtifactPathIdentity(ensureManagedDirectory(directory));
  const finalPath = join(directory, artifact.name);
  return withArtifactReservation(
    finalPath,
    (assertReserved) => createAndRegister(authority, artifact, finalPath, assertReserved),
    { validate: artifact.assertEligible, assertOwnership: () => assertArtifactPathIdentity(folder) },
  );
}

async function createAndRegister(
  { db, dataDir, revalidate, assertCurrent }: StatementAuthority,
  { assertEligible, createCandidate, changedMessage, reliesOn = [], register }: Artifact,
  finalPath: string,
  assertReserved: () => void,
): Promise<StatementRecord> {
  /** What a failure removes. */
  let owned: { readonly identity: ArtifactPathIdentity; readonly path: string } | undefined;
  const own = (identity: ArtifactPathIdentity, path = identity.targetPath) => {
    owned = { identity, path };
  };
  function recheck(): string {
    const { actor } = assertCurrent();
    assertEligible();
    assertReserved();
    return actor;
  }

  try {
    const { file, sha256, sizeBytes } = await createCandidate({ finalPath, assertReserved, own });
    await revalidate();
    renamePathSync(file.identity.targetPath, finalPath, {
      verify() {
        recheck();
        if (!isFileUnchanged(file)) throw new Error(changedMessage);
      },
    });
    own(file.identity, finalPath);
    protectOriginal(finalPath);
    // The folders may be new too, and the record must not outlive the file in a power cut.
    for (let path = finalPath; isInside(dataDir, path); path = dirname(path)) flushFolder(dirname(path));

    const relativePath = relativeArtifactPath(dataDir, finalPath);
    return await registerVerifiedFiles({
      files: [{ path: finalPath, sha256, sizeBytes }, ...reliesOn],
      revalidate,
      register() {
        const actor = recheck();
        return db.runDurableTransaction(() => {
          const record = register({ relativePath, sha256, sizeBytes, actor });
          owned = undefined; // A commit that reports a failure may still have reached the disk.
          return record;
        });
      },
    });
  } catch (error) {
    if (!owned) throw error;
    const isRemoved =
      !flagsOf(error).workerDrainIncomplete && removeOwnedCandidate(owned.identity, owned.path);
    throw isRemoved ? error : markFailure(error, { cleanupIncomplete: true });
  }
}

/** Returns false if the file can't be removed, or another file has taken its name. */
function removeOwnedCandidate(identity: ArtifactPathIdentity, path: string): boolean {
  try {
    removeOwnedDestination(identity, path);
    return true;
  } catch {
    return false;
  }
}
