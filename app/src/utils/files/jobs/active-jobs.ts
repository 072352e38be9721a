import type { FileJobProgressEvent } from '../../../shared/channels/events.ts';
import { messageOf, QelError } from '../../../shared/errors.ts';
import type { SessionRecord } from '../../../shared/session.ts';
import { logFor } from '../../rolling-log.ts';
import { canceled } from '../cancellation.ts';
import { canCancelFileJob, type FileJobAuthority, getFileJobAuthority } from '../file-job-authority.ts';
import type { FileJobType, FileOperationOptions, FileOperationType } from './job-types.ts';
import { timeLimitOf } from './time-limit.ts';

type Listener = (event: FileJobProgressEvent) => void;
type Report = Partial<FileJobProgressEvent>;

/** A running worker job or host operation. */
export interface ActiveJob {
  readonly jobId: string;
  /** The authority at the start. Later checks use this one, not whichever is current then. */
  readonly authority: FileJobAuthority | null;
  /** Aborted once, with the failure to report. */
  readonly signal: AbortSignal;
  /** Starts the time limit; preparations before this call don't count. */
  startClock(): void;
  reportProgress(report: Report): void;
  /** Returns false if the job has ended or is already canceled. */
  cancel(reason: Error): boolean;
  /** Ends the job, and emits the report as its last event. */
  end(report?: Report): void;
}

interface Entry {
  readonly job: ActiveJob;
  readonly announce: (report: Report) => void;
  readonly type: FileJobType | FileOperationType;
}

const log = logFor('file-jobs');
/** How often a running time limit counts. */
const TICK_MS = 10_000;

const active = new Map<string, Entry>();
/** When each session's file jobs were last seen at work, in epoch milliseconds. */
const lastWork = new WeakMap<SessionRecord, number>();
let jobCount = 0;
let emitToWindows: Listener = () => {};

/** Set at start-up, since `utils` can't import the windows. */
export function onFileJobEvent(listener: Listener): void {
  emitToWindows = listener;
}

export function beginJob(
  type: FileJobType | FileOperationType,
  options: FileOperationOptions & { readonly broadcast?: boolean },
): ActiveJob {
  const jobId = `${type}-${Date.now()}-${++jobCount}`;
  const operationId = (options.operationId ?? '').trim().slice(0, 160);
  const controller = new AbortController();
  const limit = timeLimitOf(type, options);
  const authority = getFileJobAuthority();
  let clock: NodeJS.Timeout | undefined;

  /** Counts in short steps: on Windows one long timer would also count the time in which the computer sleeps. */
  function startClock(left = limit?.ms ?? 0): void {
    clearTimeout(clock);
    if (!limit) return;
    const step = Math.min(left, TICK_MS);
    clock = setTimeout(() => (left > step ? startClock(left - step) : timeOut()), step);
  }

  const eventOf = (report: Report): FileJobProgressEvent => ({
    jobId,
    type,
    operationId,
    kind: 'progress',
    ...report,
  });
  const announce = (report: Report) => {
    if (options.broadcast !== false) emit(emitToWindows, eventOf(report));
  };

  const job: ActiveJob = {
    jobId,
    authority,
    signal: controller.signal,
    startClock: () => startClock(),
    reportProgress(report) {
      if (!active.has(jobId)) return;
      if (limit?.renews && clock) startClock();
      if (options.onProgress) emit(options.onProgress, eventOf(report));
      announce(report);
    },
    cancel(reason) {
      if (!active.has(jobId) || controller.signal.aborted) return false;
      controller.abort(reason);
      return true;
    },
    end(report) {
      clearTimeout(clock);
      if (authority?.session) markFileWork(authority.session);
      active.delete(jobId);
      if (report) announce({ progress: null, ...report });
    },
  };

  function timeOut(): void {
    if (!limit) return;
    const seconds = Math.round(limit.ms / 1000);
    announce({ kind: 'timeout', progress: null, timeoutMs: limit.ms });
    const message = limit.renews
      ? `The ${type} job made no progress for ${seconds} seconds.`
      : `The ${type} job timed out after ${seconds} seconds.`;
    job.cancel(new QelError('FILE_JOB_TIMEOUT', message));
  }

  active.set(jobId, { job, announce, type });
  return job;
}

/** A listener that throws must not fail the job. */
function emit(listener: Listener, event: FileJobProgressEvent): void {
  try {
    listener(event);
  } catch (error) {
    log.warn('Progress of a file job could not be told.', { type: event.type, error: messageOf(error) });
  }
}

/** Whether any file job or operation is running in this process. */
export const hasActiveFileJobs = (): boolean => active.size > 0;

/** Notes that the session is at work now if one of its file jobs runs, and doesn't wait for its user. */
export function markFileWork(session: SessionRecord): void {
  const isAtWork = [...active.values()].some(
    ({ job: { authority } }) => authority?.session === session && !authority.questions.size,
  );
  if (isAtWork) lastWork.set(session, Date.now());
}

/** When a file job last worked for the session, in epoch milliseconds; 0 if none has. */
export function lastFileWorkOf(session: SessionRecord): number {
  markFileWork(session);
  return lastWork.get(session) ?? 0;
}

/** Cancels a job or operation. Returns false if it has ended, is already stopping, or isn't the caller's. */
export function cancelFileJob(jobId: string): boolean {
  const entry = active.get(jobId);
  return entry !== undefined && canCancelFileJob(entry.job.authority) && cancel(entry);
}

/** Cancels every file job of the session. Returns the jobs that it has stopped, in the order in which they began. */
export const cancelFileJobsOf = (
  session: SessionRecord,
): { readonly authority: FileJobAuthority; readonly type: Entry['type'] }[] =>
  [...active.values()].flatMap((entry) => {
    const { authority } = entry.job;
    return authority?.session === session && cancel(entry) ? { authority, type: entry.type } : [];
  });

function cancel({ job, announce, type }: Entry): boolean {
  announce({ kind: 'cancelled', progress: null });
  return job.cancel(canceled(`The ${type} job was canceled.`));
}
