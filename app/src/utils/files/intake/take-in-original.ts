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
 *
 * A batch takes its originals one after another through steps 1 to 3, and then all of them through steps 4 and 5.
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
  IncomingOriginal,
  IntakeOutcome,
  IntakeProgress,
  IntakeStep,
  IntakeTarget,
  OriginalBatch,
  OriginalIntake,
  StoredOriginal,
} from './intake-types.ts';
import { captureReceivedOriginal } from './receive-bytes.ts';
import { registerVerifiedFiles, verifiedFile } from './register-verified-files.ts';

const log = logFor('intake');
const OUTCOME_UNKNOWN = 'FILE_REGISTRATION_OUTCOME_UNKNOWN';

/** An original under its final name that is not registered yet. */
interface Published {
  readonly capture: IntakeOriginalCapture;
  readonly file: PublishedCapture;
  readonly sourceKind: StoredOriginal['verifiedIntake']['sourceKind'];
}

/** How the caller records originals. */
interface Recording<Result> {
  write(originals: readonly StoredOriginal[]): Result;
  afterCommit?(): void;
  receiptId(registration: Registration<Result>, index: number): string;
}

interface Registration<Result> {
  readonly result: Result;
  readonly originals: readonly StoredOriginal[];
}

/** Takes in one original and never rejects. To register many files each for itself, call it inside one `runIntakeOperation`. */
export function takeInOriginal<Result>(
  intake: OriginalIntake<Result> & { readonly accept?: never },
): Promise<Exclude<IntakeOutcome<Result>, { readonly status: 'declined' }>>;
export function takeInOriginal<Result>(intake: OriginalIntake<Result>): Promise<IntakeOutcome<Result>>;
export async function takeInOriginal<Result>(intake: OriginalIntake<Result>): Promise<IntakeOutcome<Result>> {
  const outcome = await publishOriginal(intake, intake);
  if (outcome.status !== 'published') return outcome;
  const registered = await registerOriginals(intake, [outcome.published], {
    write: ([original]) => intake.register(original as StoredOriginal),
    afterCommit: () => intake.afterCommit?.(),
    receiptId: ({ result, originals: [original] }) => intake.receiptId(result, original as StoredOriginal),
  });
  if (registered.status !== 'registered') return registered;
  const { originals, ...rest } = registered;
  return { ...rest, original: originals[0] as StoredOriginal };
}

/** Takes in originals that are registered together: all or none. At most 2048. */
export function takeInOriginals(target: IntakeTarget): OriginalBatch {
  const added: Published[] = [];
  return {
    async add(incoming) {
      const outcome = await publishOriginal(target, incoming);
      if (outcome.status !== 'published') return outcome;
      await outcome.published.capture.discard(); // Frees the staging slot; a published original is never discarded.
      added.push(outcome.published);
      return { status: 'added', cleanupIncomplete: false };
    },
    register: (write, receiptId) =>
      registerOriginals(target, added, {
        write,
        receiptId: ({ result }, index) => receiptId(result, index),
      }),
  };
}

async function recheck(target: IntakeTarget): Promise<void> {
  await target.revalidate();
  throwIfAborted(target.signal, 'Original intake was canceled.');
  target.assertCurrent();
}

type PublishOutcome =
  | { readonly status: 'published'; readonly published: Published }
  | Exclude<IntakeOutcome<never>, { readonly status: 'registered' }>;

async function publishOriginal(target: IntakeTarget, incoming: IncomingOriginal): Promise<PublishOutcome> {
  const sourceKind = 'bytes' in incoming.source ? 'received_upload_bytes' : 'selected_source_file';
  let capture: IntakeOriginalCapture | undefined;
  try {
    capture = await captureSource(target, incoming);
    const { hash: sha256, sizeBytes, sourceStat, candidatePath } = capture;
    if (incoming.accept && !(await incoming.accept({ sha256, sizeBytes, sourceStat, candidatePath }))) {
      return { status: 'declined', cleanupIncomplete: !(await capture.discard()) };
    }
    beginStep(target, 'Publishing original');
    return { status: 'published', published: { capture, file: await capture.publish(), sourceKind } };
  } catch (thrown) {
    return failedOutcome(thrown, capture ? [capture] : []);
  }
}

async function captureSource(
  target: IntakeTarget,
  { source, finalPath, anotherPath }: IncomingOriginal,
): Promise<IntakeOriginalCapture> {
  const { kind, dataDir, caseId, entityId = null, signal, operationId, staging } = target;
  const context = { kind, workspaceId: dataDir, caseId, entityId };
  const revalidate = () => recheck(target);
  const request = {
    finalPath,
    ...(anotherPath && { anotherPath }),
    context,
    signal,
    operationId,
    revalidate,
    ...(staging && { staging }),
  };
  await revalidate();
  if ('bytes' in source) return captureReceivedOriginal(source, request, (step) => beginStep(target, step));
  const onProgress = beginStep(target, 'Capturing original');
  return captureIntakeOriginal({ ...request, sourcePath: source.path, onProgress });
}

/** Reports a step, and returns the listener that reports its job's bytes under it. */
function beginStep(target: IntakeTarget, currentStep: IntakeStep): FileJobOptions['onProgress'] {
  const report = (numbers: Omit<IntakeProgress, 'currentStep'>) => {
    try {
      target.reportProgress?.({ currentStep, ...numbers });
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

async function registerOriginals<Result>(
  target: IntakeTarget,
  published: readonly Published[],
  recording: Recording<Result>,
) {
  const captures = published.map(({ capture }) => capture);
  let registration: Registration<Result>;
  try {
    beginStep(target, 'Verifying saved original');
    registration = await register(target, published, recording.write);
  } catch (thrown) {
    return failedOutcome(thrown, captures);
  }
  const cleanupIncomplete = !(await complete(target, captures, registration, recording));
  return { status: 'registered', ...registration, cleanupIncomplete } as const;
}

function register<Result>(
  target: IntakeTarget,
  published: readonly Published[],
  write: Recording<Result>['write'],
): Promise<Registration<Result>> {
  const { kind, db, dataDir, signal } = target;
  const originals = published.map(({ capture: { operationId }, file }) => ({
    operationId,
    finalPath: file.destPath,
  }));
  const intake = { foundBy: INTAKE_KINDS[kind], dataDir, originals };

  function writeRecords(): Registration<Result> {
    target.assertCurrent();
    const now = isoNow();
    const originals = published.map((one) => toStored(one, now));
    return { result: write(originals), originals };
  }

  function commit(): Registration<Result> {
    let isWritten = false;
    try {
      return db.runIntakeTransaction(intake, () => {
        const registration = writeRecords();
        isWritten = true;
        return registration;
      });
    } catch (cause) {
      if (!isWritten || !mayHaveCommitted(cause)) throw cause;
      throw new QelError(OUTCOME_UNKNOWN, 'Registration outcome could not be confirmed.', { cause });
    }
  }

  const files = published.map(({ file }) => verifiedFile(file));
  return registerVerifiedFiles({ files, register: commit, signal, revalidate: () => recheck(target) });
}

function toStored({ capture, file, sourceKind }: Published, now: string): StoredOriginal {
  const { operationId, hash: sha256, sizeBytes, sourceStat, startedAt } = capture;
  const { publishedIdentity, destPath: path } = file;
  const identity = {
    identity: publishedIdentity,
    stamp: publishedIdentity.contentStamp,
    allowHardLinks: false,
  };
  // Readers refuse a record that ends before it starts, and the clock may have been set back meanwhile.
  const completedAt = now < startedAt ? startedAt : now;
  const interval = { startedAt, completedAt };
  const verifiedIntake = { version: 1, sha256, sizeBytes, ...interval, operationId, sourceKind } as const;
  return { path, sha256, sizeBytes, sourceStat, identity, verifiedIntake };
}

/** Returns whether all clean-up succeeded. The registration stands either way. */
async function complete<Result>(
  { kind }: IntakeTarget,
  captures: readonly IntakeOriginalCapture[],
  registration: Registration<Result>,
  { afterCommit, receiptId }: Recording<Result>,
): Promise<boolean> {
  const closeJournals = captures.map((capture, index) => () => {
    const receipt = { receiptId: receiptId(registration, index), receiptHash: capture.hash };
    return capture.completeRegistration(receipt);
  });
  let isClean = true;
  for (const step of [() => afterCommit?.(), ...closeJournals]) {
    try {
      await step();
    } catch (error) {
      isClean = false;
      log.warn('Clean-up after an intake failed.', { kind, error: messageOf(error) });
    }
  }
  // Frees the staging slots; a published original is never discarded.
  if (!isClean) for (const capture of captures) await capture.discard();
  return isClean;
}

async function failedOutcome(thrown: unknown, captures: readonly IntakeOriginalCapture[]) {
  const discarded = await Promise.all(captures.map((capture) => capture.discard(thrown)));
  const flags = flagsOf(thrown);
  const cleanupIncomplete =
    discarded.includes(false) || Boolean(flags.cleanupIncomplete || flags.workerDrainIncomplete);
  const error = markFailure(nameFullDisk(thrown), cleanupIncomplete ? { cleanupIncomplete } : {});
  if (codeOf(error) === OUTCOME_UNKNOWN) return { status: 'unknown', error, cleanupIncomplete } as const;
  return { status: 'failed', error, isCopied: captures.length > 0, cleanupIncomplete } as const;
}

/** The journal and the database report a full disk as failures of their own, which the user can't act on. */
function nameFullDisk(thrown: unknown): unknown {
  const isNamed = thrown instanceof QelError && ['ENOSPC', OUTCOME_UNKNOWN].includes(thrown.code);
  if (isNamed || !isDiskFull(thrown)) return thrown;
  const message = 'The disk is full, so the original was not taken in. Free some space and try again.';
  return new QelError('ENOSPC', message, { cause: thrown });
}
