/** Runs one file job after another. After a cancel or a failure the host terminates this thread instead of reusing it. */
import { parentPort, receiveMessageOnPort } from 'node:worker_threads';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { canceled } from '../cancellation.ts';
import { flagsOf } from '../failure-flags.ts';
import { doJob } from './job-kinds.ts';
import { createProgressTracker } from './progress-tracker.ts';
import type { WorkerJob } from './worker-job.ts';
import type { HostMessage, JobStart, WorkerMessage } from './worker-messages.ts';

if (!parentPort) throw new Error('A file job needs the host that has started it.');
const host = parentPort;
const send = (message: WorkerMessage) => host.postMessage(message);

let cancelCurrentJob = () => {};
host.on('message', (message: HostMessage) => (message === 'cancel' ? cancelCurrentJob() : run(message)));

async function run(start: JobStart): Promise<void> {
  const cancellation = new AbortController();
  cancelCurrentJob = () => cancellation.abort(canceled('The file job was canceled.'));
  const job: WorkerJob = {
    captureId: start.captureId,
    throwIfCancelled() {
      // A long synchronous loop never reaches the listener. During a job the only message is a cancel.
      if (receiveMessageOnPort(host)) cancelCurrentJob();
      cancellation.signal.throwIfAborted();
    },
    announceCandidates: (candidates) => send({ kind: 'created', candidates }),
    handOver: (captures) => send({ kind: 'captured', captures }),
    trackProgress: (totalBytes) =>
      createProgressTracker(totalBytes, (report) => send({ kind: 'progress', report })),
  };

  try {
    const result = await doJob(start, job);
    job.throwIfCancelled();
    send({ kind: 'done', result });
  } catch (error) {
    const stack = error instanceof Error ? error.stack : undefined;
    send({
      kind: 'error',
      error: { code: codeOf(error), message: messageOf(error), stack, flags: flagsOf(error) },
    });
  }
}
