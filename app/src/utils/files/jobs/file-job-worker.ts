import { parentPort, receiveMessageOnPort, workerData } from 'node:worker_threads';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { canceled } from '../cancellation.ts';
import { flagsOf } from '../failure-flags.ts';
import { doJob } from './job-kinds.ts';
import { createProgressTracker } from './progress-tracker.ts';
import type { WorkerJob } from './worker-job.ts';
import type { JobStart, WorkerMessage } from './worker-messages.ts';

if (!parentPort) throw new Error('A file job needs the host that has started it.');
const host = parentPort;
const start: JobStart = workerData;
const send = (message: WorkerMessage) => host.postMessage(message);

const cancellation = new AbortController();
const cancel = () => cancellation.abort(canceled('The file job was canceled.'));
host.on('message', cancel); // Whatever the host says, it says this.

const job: WorkerJob = {
  signal: cancellation.signal,
  captureId: start.captureId,
  throwIfCancelled() {
    // A long synchronous loop never gets to the listener.
    if (receiveMessageOnPort(host)) cancel();
    cancellation.signal.throwIfAborted();
  },
  announceCandidates: (candidates) => send({ kind: 'created', candidates }),
  handOver: (captures) => send({ kind: 'captured', captures }),
  reportPercent: (progress) => send({ kind: 'progress', report: { progress } }),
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
