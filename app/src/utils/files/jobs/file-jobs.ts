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
import { runWorker } from './worker-pool.ts';

const REMOVED_AT_ONCE = 64;
const CANCELED = 'The file job was canceled.';

/**
 * Runs one job in a worker, rechecks the request's authority, and publishes the captured files. All or nothing: a
 * failure leaves no file behind, or says so in its flags.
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

/** Runs work on the host thread with the same cancel, time limit and progress events as a worker's job. */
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
    job.end(); // No error event: the caller reports the failure.
    throw signal.aborted ? markFailure(signal.reason, flagsOf(error)) : error;
  }
}

/** What a worker has created so far. */
interface CaptureWork {
  readonly captureId: string;
  /** By path. Finished candidates are dropped, to keep garbage collection pauses short with many files. */
  readonly unfinished: Map<string, CaptureCandidate>;
  readonly captures: CaptureDescriptor[];
}

/** Copies bytes from the page immediately, so that the caller can't change them during the job. */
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
  return { bytes: new Uint8Array(bytes), destPath: resolve(destPath) }; // `Buffer.slice` would not copy.
}

/** Rechecks the authority, then runs the job in a worker and collects its candidates. */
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
  return runWorker({ type, payload, captureId }, signal, (notice) => {
    if (notice.kind === 'progress') {
      reportProgress({ ...notice.report });
    } else if (notice.kind === 'created') {
      for (const candidate of notice.candidates) unfinished.set(candidate.candidatePath, candidate);
    } else {
      for (const { candidatePath } of notice.captures) unfinished.delete(candidatePath);
      captures.push(...notice.captures);
    }
  });
}

/** The candidate names that the worker will use: it numbers the same files in the same order. */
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
  const assertMayContinue = () => {
    signal.throwIfAborted();
    assertFileJobAuthority(authority);
  };
  await revalidateFileJobAuthority(authority);
  await beforePublish?.();
  assertMayContinue();
  try {
    if (publishCapturedFiles) return publishCapturedFiles(captures);
    return await publishCapturedFilesInChunks(captures, { beforeChunk: assertMayContinue });
  } catch (error) {
    throw recordPublicationSide(error, captures);
  }
}

/** Removes a failed job's files in chunks. Returns the failure, marked if any remain. */
async function removeCandidates(candidates: readonly CaptureCandidate[], thrown: unknown): Promise<Error> {
  if (flagsOf(thrown).workerDrainIncomplete) return markFailure(thrown, {});
  let kept = 0;
  for (let first = 0; first < candidates.length; first += REMOVED_AT_ONCE) {
    kept += cleanupCapturedFiles(candidates.slice(first, first + REMOVED_AT_ONCE)).length;
    await turn();
  }
  return markFailure(thrown, kept ? { cleanupIncomplete: true } : {});
}
