import { randomUUID } from 'node:crypto';
import { isAbsolute, resolve } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { withHidden } from '../../hidden.ts';
import { abortReason } from '../cancellation.ts';
import { candidatePathFor, cleanupCapturedFiles } from '../capture/candidates.ts';
import type {
  CaptureCandidate,
  CaptureDescriptor,
  CapturePlanEntry,
  PublishedCapture,
} from '../capture/captures.ts';
import { publishCapturedFilesInChunks } from '../capture/publish-captured-files.ts';
import { MAX_RECEIVED_BYTES } from '../capture/received-capture.ts';
import { flagsOf, markFailure } from '../failure-flags.ts';
import { assertFileJobAuthority, revalidateFileJobAuthority } from '../file-job-authority.ts';
import { type ActiveJob, beginJob } from './active-jobs.ts';
import { recordPublicationSide } from './failure-side.ts';
import type {
  FileJobOptions,
  FileJobResult,
  FileJobs,
  FileJobType,
  FileOperation,
  FileOperationOptions,
  FileOperationType,
} from './job-types.ts';
import { toSafeFailure } from './safe-failure.ts';
import { runWorker } from './worker-thread.ts';

const REMOVED_AT_ONCE = 64;
const CANCELED = 'The file job was canceled.';

/**
 * Has a worker do one job, and publishes what it has captured once the worker has ended and the request may still go
 * on. All or nothing: a failure leaves no file behind, or says so by its flags.
 */
export async function runFileJob<Type extends FileJobType>(
  type: Type,
  payload: FileJobs[Type]['payload'],
  options: FileJobOptions = {},
): Promise<FileJobResult<Type>> {
  const accepted = acceptPayload(type, payload);
  const job = beginJob(type, options);
  const work: CaptureWork = { captureId: randomUUID(), unfinished: new Map(), captures: [] };
  const { signal } = options;
  const cancel = () => signal && job.cancel(abortReason(signal, CANCELED));
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel);
  try {
    const result = await capture(type, accepted, options, job, work);
    const publishedFiles = await publish(work.captures, options, job);
    job.end({ kind: 'done' });
    return withHidden({ ...result, jobId: job.jobId }, { publishedFiles });
  } catch (thrown) {
    const failure = toSafeFailure(
      await removeCandidates([...work.unfinished.values(), ...work.captures], thrown),
    );
    job.end({
      kind: job.signal.aborted ? 'cancelled' : 'error',
      error: 'Background file processing could not be completed.',
      code: codeOf(failure) || 'FILE_JOB_FAILED',
    });
    throw failure;
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}

/** Runs work of the host itself under the same cancel, time limit and progress events as a worker's job. */
export async function runAbortableFileOperation<Result extends object>(
  type: FileOperationType,
  operation: (running: FileOperation) => Promise<Result>,
  options: FileOperationOptions = {},
): Promise<Result & { readonly jobId: string }> {
  const job = beginJob(type, options);
  const { jobId, signal, reportProgress } = job;
  job.startClock();
  try {
    const result = await operation({ jobId, signal, reportProgress });
    signal.throwIfAborted();
    job.end({ kind: 'done' });
    return { ...result, jobId };
  } catch (error) {
    job.end(); // Whoever began the operation tells of its failure.
    throw signal.aborted ? markFailure(signal.reason, flagsOf(error)) : error;
  }
}

/** What a worker has created so far. */
interface CaptureWork {
  readonly captureId: string;
  /** By their paths. The host keeps no more of many files than it must: it would stop to sort its memory. */
  readonly unfinished: Map<string, CaptureCandidate>;
  readonly captures: CaptureDescriptor[];
}

/** Bytes from the page are copied at once: whoever sent them can't change them any more. */
function acceptPayload<Type extends FileJobType>(
  type: Type,
  payload: FileJobs[Type]['payload'],
): FileJobs[Type]['payload'] {
  if (type !== 'captureReceivedBytes') return payload;
  const { bytes, destPath } = payload as FileJobs['captureReceivedBytes']['payload'];
  if (bytes.length > MAX_RECEIVED_BYTES || !isAbsolute(destPath)) {
    throw new QelError(
      'FILE_JOB_RECEIVED_INVALID',
      'Received original bytes require a bounded private destination.',
    );
  }
  return { bytes: new Uint8Array(bytes), destPath: resolve(destPath) }; // A buffer's `slice` would be no copy.
}

/** Lets a worker do the job, from the last look at who asked for it to the last byte read back. */
async function capture<Type extends FileJobType>(
  type: Type,
  payload: FileJobs[Type]['payload'],
  { onCapturePlan }: FileJobOptions,
  { jobId, authority, signal, startClock, reportProgress }: ActiveJob,
  { captureId, unfinished, captures }: CaptureWork,
): Promise<FileJobs[Type]['result']> {
  await onCapturePlan?.({ jobId, captureId, captures: planOf(payload, captureId) });
  await revalidateFileJobAuthority(authority);
  signal.throwIfAborted();
  assertFileJobAuthority(authority);
  startClock();
  try {
    return await runWorker({ type, payload, captureId }, signal, (notice) => {
      if (notice.kind === 'progress') {
        reportProgress({ ...notice.report });
      } else if (notice.kind === 'created') {
        for (const candidate of notice.candidates) unfinished.set(candidate.candidatePath, candidate);
      } else {
        for (const { candidatePath } of notice.captures) unfinished.delete(candidatePath);
        captures.push(...notice.captures);
      }
    });
  } catch (error) {
    // The worker knows that it was cancelled, but not why.
    throw signal.aborted ? markFailure(signal.reason, flagsOf(error)) : error;
  }
}

/** The names that the worker will give its copies: it counts the same files in the same order. */
function planOf(payload: FileJobs[FileJobType]['payload'], captureId: string): CapturePlanEntry[] {
  const copies = 'files' in payload ? payload.files : 'srcPath' in payload ? [payload] : [];
  return copies.map((copy, index) => {
    const [srcPath, destPath] = [resolve(copy.srcPath), resolve(copy.destPath)];
    return { srcPath, destPath, candidatePath: candidatePathFor(destPath, captureId, index) };
  });
}

async function publish(
  captures: readonly CaptureDescriptor[],
  { beforePublish, publishCapturedFiles }: FileJobOptions,
  { authority, signal }: ActiveJob,
): Promise<readonly PublishedCapture[]> {
  const assertMayGoOn = () => {
    signal.throwIfAborted();
    assertFileJobAuthority(authority);
  };
  await revalidateFileJobAuthority(authority);
  await beforePublish?.();
  assertMayGoOn();
  try {
    if (publishCapturedFiles) return publishCapturedFiles(captures);
    return await publishCapturedFilesInChunks(captures, { beforeChunk: assertMayGoOn });
  } catch (error) {
    throw recordPublicationSide(error, captures);
  }
}

/** Removes what the failed job has created, a few files at a time, and answers the failure. */
async function removeCandidates(candidates: readonly CaptureCandidate[], thrown: unknown): Promise<Error> {
  if (flagsOf(thrown).workerDrainIncomplete) return markFailure(thrown, {});
  let kept = 0;
  for (let first = 0; first < candidates.length; first += REMOVED_AT_ONCE) {
    kept += cleanupCapturedFiles(candidates.slice(first, first + REMOVED_AT_ONCE)).length;
    await turn();
  }
  return markFailure(thrown, kept ? { cleanupIncomplete: true } : {});
}
