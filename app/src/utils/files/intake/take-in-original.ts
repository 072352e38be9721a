/**
 * The one way for an original into a case. The steps, and what a failure or a crash leaves after each:
 *
 * 1. Capture: a worker copies the source to a hidden candidate beside its final name, hashes it and reads it back.
 *    A failure removes the candidate; after a crash, staging recovery does.
 * 2. Accept: the caller sees hash and size, and may decline. A declined candidate is removed.
 * 3. Publish: the candidate gets its final name. From here on a failure keeps the file and its journal, and recovery
 *    removes the file once the database confirms that it was never registered.
 * 4. Register: the caller's record and audit row are written in one durable transaction. After the commit, no failure
 *    or cancel changes the outcome.
 * 5. Complete: the journal is closed and the staging folder removed.
 */
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { mayHaveCommitted } from '../../commit-failure.ts';
import { isDiskFull } from '../../disk-full.ts';
import { logFor } from '../../rolling-log.ts';
import { throwIfAborted } from '../cancellation.ts';
import type { PublishedCapture } from '../capture/captures.ts';
import { flagsOf, markFailure } from '../failure-flags.ts';
import type { FileJobOptions } from '../jobs/job-types.ts';
import { INTAKE_KINDS } from './intake-kinds.ts';
import { captureIntakeOriginal, type IntakeOriginalCapture } from './intake-original.ts';
import type {
  IntakeOutcome,
  IntakeProgress,
  IntakeStep,
  OriginalIntake,
  StoredOriginal,
} from './intake-types.ts';
import { captureReceivedOriginal } from './receive-bytes.ts';
import { registerVerifiedFiles, verifiedFile } from './register-verified-files.ts';

const log = logFor('intake');
const OUTCOME_UNKNOWN = 'FILE_REGISTRATION_OUTCOME_UNKNOWN';

interface Registration<Result> {
  readonly result: Result;
  readonly original: StoredOriginal;
}

/** Takes in one original and never rejects. For a batch, call it once per file inside one `runIntakeOperation`. */
export function takeInOriginal<Result>(
  intake: OriginalIntake<Result> & { readonly accept?: never },
): Promise<Exclude<IntakeOutcome<Result>, { readonly status: 'declined' }>>;
export function takeInOriginal<Result>(intake: OriginalIntake<Result>): Promise<IntakeOutcome<Result>>;
export async function takeInOriginal<Result>(intake: OriginalIntake<Result>): Promise<IntakeOutcome<Result>> {
  let capture: IntakeOriginalCapture | undefined;
  let registration: Registration<Result>;
  try {
    capture = await captureSource(intake);
    const { hash: sha256, sizeBytes, sourceStat, candidatePath } = capture;
    if (intake.accept && !(await intake.accept({ sha256, sizeBytes, sourceStat, candidatePath }))) {
      return { status: 'declined', cleanupIncomplete: !(await capture.discard()) };
    }
    beginStep(intake, 'Publishing original');
    const published = await capture.publish();
    beginStep(intake, 'Verifying saved original');
    registration = await register(intake, capture, published);
  } catch (thrown) {
    return failedOutcome(thrown, capture);
  }
  return {
    status: 'registered',
    ...registration,
    cleanupIncomplete: !(await complete(intake, capture, registration)),
  };
}

async function recheck(intake: OriginalIntake<unknown>): Promise<void> {
  await intake.revalidate();
  throwIfAborted(intake.signal, 'Original intake was canceled.');
  intake.assertCurrent();
}

async function captureSource(intake: OriginalIntake<unknown>): Promise<IntakeOriginalCapture> {
  const { kind, dataDir, caseId, entityId = null, source, finalPath, signal, operationId, staging } = intake;
  const context = { kind, workspaceId: dataDir, caseId, entityId };
  const revalidate = () => recheck(intake);
  const request = { finalPath, context, signal, operationId, revalidate, ...(staging && { staging }) };
  await revalidate();
  if ('bytes' in source) return captureReceivedOriginal(source, request, (step) => beginStep(intake, step));
  const onProgress = beginStep(intake, 'Capturing original');
  return captureIntakeOriginal({ ...request, sourcePath: source.path, onProgress });
}

/** Reports a step, and returns the listener that reports its job's bytes under it. */
function beginStep(intake: OriginalIntake<unknown>, currentStep: IntakeStep): FileJobOptions['onProgress'] {
  const report = (numbers: Omit<IntakeProgress, 'currentStep'>) => {
    try {
      intake.reportProgress?.({ currentStep, ...numbers });
    } catch (error) {
      log.warn('Intake progress could not be reported.', { error: messageOf(error) });
    }
  };
  report({});
  return ({ progress, transferred, totalBytes }) =>
    report({
      ...(typeof progress === 'number' && { progress }),
      ...(typeof transferred === 'number' && { bytesDone: transferred }),
      ...(typeof totalBytes === 'number' && { totalBytes }),
    });
}

function register<Result>(
  intake: OriginalIntake<Result>,
  { operationId, hash: sha256, sizeBytes, sourceStat, startedAt, finalPath }: IntakeOriginalCapture,
  published: PublishedCapture,
): Promise<Registration<Result>> {
  const { kind, db, dataDir, source, signal } = intake;
  const { publishedIdentity } = published;
  const identity = {
    identity: publishedIdentity,
    stamp: publishedIdentity.contentStamp,
    allowHardLinks: false,
  };
  const sourceKind = 'bytes' in source ? 'received_upload_bytes' : 'selected_source_file';

  function write(): Registration<Result> {
    intake.assertCurrent();
    // Readers refuse a record that ends before it starts, and the clock may have been set back meanwhile.
    const now = isoNow();
    const completedAt = now < startedAt ? startedAt : now;
    const verifiedIntake = {
      version: 1,
      sha256,
      sizeBytes,
      startedAt,
      completedAt,
      operationId,
      sourceKind,
    } as const;
    const original = { path: finalPath, sha256, sizeBytes, sourceStat, identity, verifiedIntake };
    return { result: intake.register(original), original };
  }

  function commit(): Registration<Result> {
    let isWritten = false;
    try {
      return db.runIntakeTransaction({ foundBy: INTAKE_KINDS[kind], operationId, dataDir, finalPath }, () => {
        const registration = write();
        isWritten = true;
        return registration;
      });
    } catch (cause) {
      if (!isWritten || !mayHaveCommitted(cause)) throw cause;
      throw new QelError(OUTCOME_UNKNOWN, 'Registration outcome could not be confirmed.', { cause });
    }
  }

  const revalidate = () => recheck(intake);
  return registerVerifiedFiles({ files: [verifiedFile(published)], register: commit, signal, revalidate });
}

/** Returns whether all clean-up succeeded. The registration stands either way. */
async function complete<Result>(
  intake: OriginalIntake<Result>,
  capture: IntakeOriginalCapture,
  { result, original }: Registration<Result>,
): Promise<boolean> {
  const closeJournal = () =>
    capture.completeRegistration({
      receiptId: intake.receiptId(result, original),
      receiptHash: original.sha256,
    });
  let isClean = true;
  for (const step of [() => intake.afterCommit?.(), closeJournal]) {
    try {
      await step();
    } catch (error) {
      isClean = false;
      log.warn('Clean-up after an intake failed.', { kind: intake.kind, error: messageOf(error) });
    }
  }
  if (!isClean) await capture.discard(); // Frees the staging slot; a published original is never discarded.
  return isClean;
}

async function failedOutcome(
  thrown: unknown,
  capture: IntakeOriginalCapture | undefined,
): Promise<IntakeOutcome<never>> {
  const isDiscarded = (await capture?.discard(thrown)) ?? true;
  const flags = flagsOf(thrown);
  const cleanupIncomplete = !isDiscarded || Boolean(flags.cleanupIncomplete || flags.workerDrainIncomplete);
  const error = markFailure(nameFullDisk(thrown), cleanupIncomplete ? { cleanupIncomplete } : {});
  return { status: codeOf(error) === OUTCOME_UNKNOWN ? 'unknown' : 'failed', error, cleanupIncomplete };
}

/** The journal and the database report a full disk as failures of their own, which the user can't act on. */
function nameFullDisk(thrown: unknown): unknown {
  const isNamed = thrown instanceof QelError && ['ENOSPC', OUTCOME_UNKNOWN].includes(thrown.code);
  if (isNamed || !isDiskFull(thrown)) return thrown;
  const message = 'The disk is full, so the original was not taken in. Free some space and try again.';
  return new QelError('ENOSPC', message, { cause: thrown });
}
