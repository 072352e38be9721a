import { lstatSync, type Stats, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { isExistingDirectoryIdentity } from '../artifact-path-identity.ts';
import { throwIfAborted } from '../cancellation.ts';
import { cleanupCapturedFiles, ensureDirectory } from '../capture/candidates.ts';
import type { CaptureDescriptor, PublishedCapture } from '../capture/captures.ts';
import {
  assertFileIdentity,
  type FileIdentityRecord,
  inspectFileIdentity,
} from '../capture/file-identity.ts';
import { runLeasedFileCapture } from '../capture/leased-capture.ts';
import { publishCapturedFiles } from '../capture/publish-captured-files.ts';
import { flushFolder } from '../durable-json.ts';
import { flagsOf, markFailure, publicationOf } from '../failure-flags.ts';
import { freeBytes } from '../free-bytes.ts';
import type { FileJobOptions } from '../jobs/job-types.ts';
import { protectOriginal } from '../protect-original.ts';
import { isNameTaken } from '../set-aside.ts';
import { getIntegrityStaging } from '../staging/integrity-staging.ts';
import { createIntegrityPublicationJournal } from '../staging/publication-journal.ts';
import type {
  IntegrityStaging,
  IntegrityStagingOperation,
  PublicationContext,
  PublicationJournal,
} from '../staging/staging-types.ts';

/** Staging holds only the journal; the bytes are copied straight to the evidence volume. */
const JOURNAL_RESERVATION_BYTES = 1024 * 1024;
const ENTRY_ID = 'original';
/** The code of the refusal of a folder or a device. */
export const NOT_A_FILE = 'QEL_INTAKE_NOT_A_FILE';

export interface IntakeRequest extends Pick<FileJobOptions, 'signal' | 'operationId' | 'onProgress'> {
  readonly sourcePath: string;
  readonly finalPath: string;
  /** See `IncomingOriginal`. */
  readonly anotherPath?: () => string;
  readonly context: PublicationContext;
  /** The caller's checks, repeated before the original gets its final name. */
  readonly revalidate?: () => Promise<void>;
  readonly staging?: Pick<IntegrityStaging, 'begin'>;
  readonly platform?: NodeJS.Platform;
}

/** A verified copy of an original, hidden until the caller publishes it. */
export interface IntakeOriginalCapture {
  /** The staging operation's id. Recovery looks for it in the registration's audit row. */
  readonly operationId: string;
  readonly hash: string;
  readonly sizeBytes: number;
  /** The source as it was when it was copied. */
  readonly sourceStat: Stats;
  readonly startedAt: string;
  readonly completedAt: string;
  readonly candidatePath: string;
  /** Gives the copy its final name, or another one if that is taken and the caller permits it. */
  publish(): Promise<PublishedCapture>;
  /** Removes an unpublished copy; a published one is kept for recovery. Returns whether nothing is left. */
  discard(failure?: unknown): Promise<boolean>;
  completeRegistration(receipt: IntakeReceipt): Promise<void>;
}

export interface IntakeReceipt {
  readonly receiptId: string;
  readonly receiptHash?: string | null;
}

/**
 * Copies an original beside its final name, under a journal. Only `takeInOriginal` calls this; it owns the later
 * steps.
 */
export async function captureIntakeOriginal(request: IntakeRequest): Promise<IntakeOriginalCapture> {
  const {
    sourcePath,
    anotherPath,
    context,
    revalidate,
    staging = getIntegrityStaging(),
    ...options
  } = request;
  let { finalPath } = request;
  const source = inspectSource(sourcePath);
  const folder = dirname(finalPath);
  const operation = await openDestination(folder, source, () =>
    staging.begin({
      estimatedBytes: JOURNAL_RESERVATION_BYTES,
      spaceMarginBytes: 0,
      signal: options.signal,
    }),
  );
  const startedAt = isoNow();
  const journal = createIntegrityPublicationJournal(operation);
  let sourceStat: Stats | undefined;
  let capture: CaptureDescriptor | undefined;
  try {
    await runLeasedFileCapture(
      // Not the final name: the copy would fail if someone took that meanwhile.
      { srcPath: sourcePath, destPath: join(folder, operation.id) },
      {
        ...options,
        broadcast: false,
        ...(revalidate && { beforePublish: revalidate }),
        onCapturePlan({ captures }) {
          assertFileIdentity(source);
          sourceStat = statSync(sourcePath);
          if (isNameTaken(finalPath)) {
            if (!anotherPath) throw destinationExists();
            finalPath = anotherPath();
          }
          journal.declare({
            ...context,
            revisionId: context.revisionId ?? operation.id,
            entries: captures.map(({ candidatePath }) => ({ id: ENTRY_ID, candidatePath, finalPath })),
          });
        },
        publishCapturedFiles([captured]) {
          capture = captured;
          return [];
        },
      },
    );
    if (!capture || !sourceStat) throw outOfOrder();
    return holdForCaller(
      { ...request, finalPath },
      { folder, operation, journal, capture },
      { sourceStat, startedAt },
    );
  } catch (error) {
    const failure = explainTakenName(error, finalPath);
    await abandon({ folder, operation, journal, capture }, failure);
    throw failure;
  }
}

interface Intake {
  readonly folder: string;
  readonly operation: IntegrityStagingOperation;
  readonly journal: PublicationJournal;
  readonly capture: CaptureDescriptor | undefined;
}

function holdForCaller(
  { finalPath: declaredPath, anotherPath, signal, revalidate, platform }: IntakeRequest,
  intake: Intake & { readonly capture: CaptureDescriptor },
  facts: Pick<IntakeOriginalCapture, 'sourceStat' | 'startedAt'>,
): IntakeOriginalCapture {
  const { operation, journal, capture } = intake;
  const { hash, sizeBytes, candidatePath, candidateIdentity } = capture;
  let finalPath = declaredPath;
  let isWaiting = true;
  let isRemoved = false;
  let published: PublishedCapture | undefined;

  const assertNotCanceled = () => throwIfAborted(signal, 'Original intake was canceled.');

  /** Synchronous, so that no other host work sees the original half published. */
  function publishNow(): PublishedCapture {
    // The copy is verified, so later changes to the source don't matter.
    const placed = {
      ...capture,
      srcPath: candidatePath,
      sourceIdentity: candidateIdentity,
      destPath: finalPath,
      destinationIdentity: inspectFileIdentity(finalPath),
    };
    [published] = publishCapturedFiles([placed], { protect: (path) => protectOriginal(path, platform) });
    if (!published) throw outOfOrder();
    journal.markPublished([{ id: ENTRY_ID, finalIdentity: published.publishedIdentity }]);
    return published;
  }

  /** The journal names the final path before the copy gets it. */
  async function publishUnder(path: string): Promise<PublishedCapture> {
    finalPath = path;
    try {
      assertNotCanceled();
      await revalidate?.();
      assertFileIdentity(candidateIdentity);
      journal.prepare([
        { id: ENTRY_ID, finalPath, candidateIdentity: candidateIdentity.identity, sha256: hash, sizeBytes },
      ]);
      await nextTurn(); // Journal writes block the host: let other requests run between them.
      assertNotCanceled();
      return publishNow();
    } catch (error) {
      const isOvertaken =
        !published && !mayHoldCopy(finalPath, candidateIdentity, error) && isNameTaken(finalPath);
      if (anotherPath && isOvertaken) return publishUnder(anotherPath());
      throw error;
    }
  }

  return Object.freeze({
    operationId: operation.id,
    hash,
    sizeBytes,
    ...facts,
    completedAt: isoNow(),
    candidatePath,

    async publish() {
      if (!isWaiting) throw outOfOrder();
      isWaiting = false;
      try {
        return await publishUnder(finalPath);
      } catch (error) {
        if (published || mayHoldCopy(finalPath, candidateIdentity, error)) {
          operation.retain();
          const flags = { cleanupIncomplete: true, retainOutputs: true, filesystemCommitted: true } as const;
          throw markFailure(error, flags);
        }
        const failure = explainTakenName(error, finalPath);
        isRemoved = await abandon(intake, failure);
        throw failure;
      }
    },

    async discard(failure) {
      if (isWaiting) {
        isWaiting = false;
        isRemoved = await abandon(intake, failure);
      }
      if (!isRemoved) operation.retain();
      return isRemoved;
    },

    async completeRegistration({ receiptId, receiptHash = null }) {
      if (!published) throw outOfOrder();
      try {
        journal.markRegistered({ receiptId, receiptHash });
        await nextTurn();
        journal.markComplete();
        await operation.cleanup();
      } catch (error) {
        operation.retain();
        const flags = { cleanupIncomplete: true, retainOutputs: true, databaseCommitted: true } as const;
        throw markFailure(error, flags);
      }
    },
  } satisfies IntakeOriginalCapture);
}

/** Ends an intake that published nothing. Returns whether nothing is left; otherwise recovery removes the rest. */
async function abandon(intake: Intake, failure: unknown): Promise<boolean> {
  const isRemoved = await removeTraces(intake, failure).catch(() => false);
  if (!isRemoved) {
    intake.operation.retain();
    if (failure instanceof Error) markFailure(failure, { cleanupIncomplete: true });
  }
  return isRemoved;
}

async function removeTraces(
  { folder, operation, journal, capture }: Intake,
  failure: unknown,
): Promise<boolean> {
  const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(failure);
  const isInDoubt = cleanupIncomplete || workerDrainIncomplete;
  const isLeft = isInDoubt || (capture && cleanupCapturedFiles([capture]).length > 0);
  journal.abandon();
  if (isLeft) return false;
  flushFolder(folder); // After a power cut the copy must not come back without its journal.
  await operation.cleanup();
  return true;
}

const outOfOrder = () =>
  new QelError(
    'QEL_INTAKE_PUBLICATION_REQUIRED',
    'Original intake requires its verified capture and durable journal.',
  );

const destinationExists = (cause?: unknown) =>
  new QelError('EEXIST', 'The destination already exists. Its original bytes were preserved.', {
    ...flagsOf(cause),
    cause,
  });

/** How a foreign file at the final name shows up. All get the same sentence. */
const TAKEN_NAME = ['EEXIST', 'FILE_JOB_DESTINATION_EXISTS', 'QEL_CASE_PURGE_ARTIFACT_FAILED'];

const explainTakenName = (error: unknown, finalPath: string): unknown =>
  TAKEN_NAME.includes(codeOf(error)) && isNameTaken(finalPath) ? destinationExists(error) : error;

function inspectSource(path: string): FileIdentityRecord {
  const source = inspectFileIdentity(path, { allowHardLinks: true });
  if (!source.stamp || isExistingDirectoryIdentity(source.identity)) {
    throw new QelError(NOT_A_FILE, 'The selected original is not a supported regular file.');
  }
  return source;
}

/** Marks its failures, since every other original would meet them, too. */
async function openDestination(
  folder: string,
  source: FileIdentityRecord,
  beginStaging: () => Promise<IntegrityStagingOperation>,
): Promise<IntegrityStagingOperation> {
  try {
    ensureDirectory(folder);
    assertRoom(folder, source);
    return await beginStaging();
  } catch (error) {
    throw markFailure(error, { side: 'destination' });
  }
}

function assertRoom(folder: string, { stamp }: FileIdentityRecord): void {
  const free = freeBytes(folder);
  if (free !== null && free < BigInt(stamp?.size ?? 0)) {
    throw new QelError(
      'ENOSPC',
      'There is not enough free space in the evidence folder for this original. Nothing was copied.',
    );
  }
}

/** Whether a failed publication may have left the copy at its final name. An unreadable path counts as yes. */
function mayHoldCopy(path: string, { stamp }: FileIdentityRecord, failure: unknown): boolean {
  const outcome = publicationOf(failure);
  if (outcome?.publishedPaths.length || outcome?.cleanupIncomplete) return true;
  try {
    const found = lstatSync(path, { bigint: true, throwIfNoEntry: false });
    return String(found?.ino) === stamp?.ino && String(found?.dev) === stamp?.dev;
  } catch {
    return true;
  }
}
