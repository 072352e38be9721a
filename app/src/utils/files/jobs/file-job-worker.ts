/** Runs one file job after another. After a cancel or a failure the host ends this thread instead of reusing it. */
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import { answerJobs, type RunningJob } from '../../job-worker.ts';
import { flagsOf } from '../failure-flags.ts';
import { doJob, FILE_JOB_TYPES } from './job-kinds.ts';
import { createProgressTracker } from './progress-tracker.ts';
import type { FileWorkerJobs, JobStart, Notice } from './worker-messages.ts';

async function run(start: JobStart, { throwIfCancelled, report }: RunningJob<Notice>) {
  try {
    return await doJob(start, {
      captureId: start.captureId,
      throwIfCancelled,
      announceCandidates: (candidates) => report({ kind: 'created', candidates }),
      handOver: (captures) => report({ kind: 'captured', captures }),
      trackProgress: (totalBytes) =>
        createProgressTracker(totalBytes, (progress) => report({ kind: 'progress', report: progress })),
    });
  } catch (error) {
    // Without its causes: callers judge a file by every code that an error names.
    const message = messageOf(error) || `File job failed: ${start.type}`;
    const failure = new QelError(codeOf(error) || 'FILE_JOB_FAILED', message, { ...flagsOf(error) });
    if (error instanceof Error && error.stack) failure.stack = error.stack;
    throw failure;
  }
}

answerJobs<FileWorkerJobs>(
  Object.fromEntries(FILE_JOB_TYPES.map((type) => [type, run])) as Parameters<
    typeof answerJobs<FileWorkerJobs>
  >[0],
);
