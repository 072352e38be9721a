/** The first half of a publication: the output becomes a hidden candidate beside its destination, then gets its name. */
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import {
  acquireFileReadLease,
  assertFileIdentity,
  type CaptureDescriptor,
  candidatePathFor,
  type FileIdentityRecord,
  flagsOf,
  inspectFileIdentity,
  markFailure,
  type PreviousOutput,
  type PublicationJournal,
  type PublishedCapture,
  publicationOf,
  publishCapturedFiles,
  renamePathSync,
  runFileJob,
  supportsHardLinks,
  toSafeFailure,
} from '../../utils/files/index.ts';
import { assertDestinationUnchanged } from './export-destination-policy.ts';
import { invalidPublication, type PublicationRequest, sourcePathOf } from './publication-request.ts';

/** An output at its final name. */
export interface PlacedOutput {
  /** Null if a failed rollback left the output there. */
  readonly file: FileIdentityRecord | null;
  /** The replaced file, kept under a hidden name until the new one is verified. */
  readonly previous: PreviousOutput | undefined;
  /** The file id proves that this is the very file that the caller hashed. */
  readonly isProvenByRename: boolean;
  /** A failure after the output got its name. */
  readonly failure?: unknown;
}

/**
 * `placeOutput` uses the journal in a fixed order: `declare` before a built file is moved to its
 * hidden name, `prepare` before the output gets its final name, `markPublished` after that.
 */
export interface PublicationSteps {
  readonly journal: PublicationJournal;
  /** Checks cancellation and authority. */
  assertMayContinue(): void;
  refresh(): Promise<void>;
}

/** Throws only if nothing was published. */
export async function placeOutput(
  { operation, output, destinationApproval, context, signal }: PublicationRequest,
  { journal, assertMayContinue, refresh }: PublicationSteps,
): Promise<PlacedOutput> {
  const { id, finalPath, sha256, sizeBytes } = output;
  const { identity: destination, replaceExisting: overwrite } = destinationApproval;
  const sourcePath = sourcePathOf(output);
  const capabilityCache = new Map<string, boolean>();
  let isDeclared = false;
  // Set as soon as the output has its final name. From then on a failure is returned beside the
  // file, not thrown.
  let placed: PlacedOutput | undefined;
  // The check changes on the way: none before the lease, then the lease on the source path, and
  // after a move the identity of the candidate, because the file has left its source path by then.
  let assertSource = (): void => {};

  function assertPrepared(): void {
    assertMayContinue();
    assertSource();
    assertDestinationUnchanged(destinationApproval);
  }

  // `isDeclared` is set only once the journal has taken the entry; from then on, a failure that is
  // thrown retains the staging folder. If the destination exists, a candidate `x` gets the
  // previous path `x.previous`; otherwise that path is null.
  function declare(candidatePath: string): void {
    assertPrepared();
    const previousPath = destination.identity.exists ? `${candidatePath}.previous` : null;
    const expectedDestinationIdentity = destination.identity;
    journal.declare({
      ...context,
      entries: [{ id, candidatePath, finalPath, previousPath, expectedDestinationIdentity }],
    });
    isDeclared = true;
  }

  // Both ways end here: the file job calls it for a copy, `moveAndPublish` calls it directly.
  function publish(captures: readonly CaptureDescriptor[]): readonly PublishedCapture[] {
    assertPrepared();
    const [capture] = captures;
    // An empty list of captures is refused here too, as undefined never equals the hash.
    if (capture?.hash !== sha256 || capture.sizeBytes !== sizeBytes) {
      throw new QelError(
        'QEL_EXPORT_CAPTURE_MISMATCH',
        'The generated private output did not match its captured bytes.',
      );
    }
    journal.prepare([{ id, candidateIdentity: capture.candidateIdentity.identity, sha256, sizeBytes }]);
    const published = publishCapturedFiles(captures, { retainPrevious: true, capabilityCache });
    const { publishedIdentity, unstableFileIds } = published[0] as PublishedCapture; // One capture, one result.
    const { contentStamp: stamp, ...finalIdentity } = publishedIdentity;
    const previous = published.previousOutputs?.[0];
    // Set before the journal is marked: if `markPublished` throws, the outer catch still knows the
    // file and returns it with the failure. Only a built file without unstable ids counts as
    // proven; a copy is a new file, so its id proves nothing about the source.
    placed = {
      file: { identity: finalIdentity, stamp, allowHardLinks: false },
      previous,
      isProvenByRename: 'builtPath' in output && !unstableFileIds,
    };
    const previousIdentity = previous?.identity.identity ?? null;
    journal.markPublished([{ id, finalIdentity, previousIdentity, unstableFileIds }]);
    return published;
  }

  async function copyAndPublish(): Promise<void> {
    await runFileJob(
      'copyFileAndHash',
      { srcPath: sourcePath, destPath: finalPath, overwrite },
      {
        operationId: operation.id,
        signal,
        broadcast: false,
        onCapturePlan: ({ captures: [planned] }) => planned && declare(planned.candidatePath),
        beforePublish: refresh,
        publishCapturedFiles: publish,
      },
    );
  }

  // Runs without an await from the declaration to the publication, so no other code on this thread
  // comes between the checks and the renames.
  function moveAndPublish(built: FileIdentityRecord): void {
    const candidatePath = candidatePathFor(finalPath, randomUUID(), 0);
    declare(candidatePath);
    const hasStableIds = supportsHardLinks(dirname(finalPath), capabilityCache);
    renamePathSync(sourcePath, candidatePath, { verify: () => assertFileIdentity(built, sourcePath) });
    let moved: FileIdentityRecord | undefined;
    try {
      // `moved` stays undefined if this inspection throws. Then nothing is moved back, since the
      // file at the candidate path is not known to be the built one.
      const candidate = inspectMovedFile(candidatePath, built, hasStableIds);
      moved = candidate;
      assertSource = () => assertFileIdentity(candidate);
      const identities = {
        candidateIdentity: moved,
        sourceIdentity: moved,
        destinationIdentity: destination,
      };
      const paths = { candidatePath, srcPath: candidatePath, destPath: finalPath };
      publish([{ ...identities, ...paths, hash: sha256, sizeBytes, overwrite }]);
    } catch (error) {
      // Only a file that still waits at its candidate path goes back: not one that was placed, nor
      // one that a failed rollback left at the final path.
      if (moved && !placed && !isLeftPublished(error)) moveBack(moved, sourcePath, hasStableIds, error);
      throw error;
    }
  }

  const isLeftPublished = (error: unknown) => publicationOf(error)?.publishedPaths.includes(finalPath);

  try {
    assertPrepared();
    if ('builtPath' in output) assertFileIdentity(output.builtIdentity, sourcePath);
    // The lease holds no handle, so it needs no release.
    const lease = await acquireFileReadLease([sourcePath], { allowHardLinks: 'originalPath' in output });
    assertSource = lease.assertHeld;
    await refresh();
    // Checked again, since authority, source or destination may have changed during the two
    // awaits.
    assertPrepared();
    if ('builtPath' in output) moveAndPublish(output.builtIdentity);
    else await copyAndPublish();
    // Reached if the file job ended without calling `publish`.
    if (!placed) throw invalidPublication();
    return placed;
  } catch (failure) {
    if (placed) return { ...placed, failure };
    if (isLeftPublished(failure))
      return { file: null, previous: undefined, isProvenByRename: false, failure };
    const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(failure);
    // A declared entry still needs its journal, and an incomplete cleanup or worker may still have
    // files in the folder. So the folder outlives this failure, and the error says that cleanup is
    // incomplete.
    const mustRetain = isDeclared || cleanupIncomplete || workerDrainIncomplete;
    if (mustRetain) operation.retain();
    throw toSafeFailure(markFailure(failure, mustRetain ? { cleanupIncomplete: true } : {}));
  }
}

/** A rename keeps size and modification time, and except on FAT the file id. */
function inspectMovedFile(
  path: string,
  before: FileIdentityRecord,
  hasStableIds: boolean,
): FileIdentityRecord {
  const after = inspectFileIdentity(path);
  const kept = ['dev', 'size', 'mtimeNs', ...(hasStableIds ? (['ino'] as const) : [])] as const;
  if (!kept.every((field) => after.stamp?.[field] === before.stamp?.[field])) throw invalidPublication();
  return after;
}

/** Returns an unpublished file to its build folder, which the caller removes. */
function moveBack(
  moved: FileIdentityRecord,
  builtPath: string,
  hasStableIds: boolean,
  failure: unknown,
): void {
  const candidatePath = moved.identity.targetPath;
  // On success this returns, and the caller throws the failure itself. If the file can't go back,
  // the same failure is thrown with the cleanup mark, and the error of this rename is dropped.
  try {
    renamePathSync(candidatePath, builtPath, {
      verify: () => inspectMovedFile(candidatePath, moved, hasStableIds),
    });
  } catch {
    throw markFailure(failure, { cleanupIncomplete: true });
  }
}
