import { Worker } from 'node:worker_threads';
import type { RetentionSweepCounts } from '../shared/cases/retention-sweep.ts';
import type { MaintenanceJobStatusEvent } from '../shared/channels/events.ts';
import { messageOf, QelError } from '../shared/errors.ts';
import { builtFile } from './build-folder.ts';
import { isDiskFull, workspaceDiskFull } from './disk-full.ts';
import { createMaintenanceQueue } from './maintenance-queue.ts';
import { logFor } from './rolling-log.ts';

const log = logFor('maintenance');

/** The case database that a job works on, with a connection of its own. */
interface Workspace {
  readonly dbPath: string;
  /** Neither logged nor told to a window. */
  readonly passphrase: string | null;
}

/** What can be done while the workspace is held for maintenance, always in a thread of its own. */
export interface MaintenanceJobs {
  readonly purgeCase: {
    readonly payload: Workspace & { readonly caseId: number; readonly actor: string };
    readonly result: {
      readonly cleanupWarnings: readonly object[];
      readonly preservedArtifacts: readonly object[];
    };
  };
  readonly retentionSweep: { readonly payload: Workspace; readonly result: RetentionSweepCounts };
}

export type MaintenanceJobType = keyof MaintenanceJobs;

export type MaintenanceJobStart = {
  readonly [Type in MaintenanceJobType]: {
    readonly type: Type;
    readonly payload: MaintenanceJobs[Type]['payload'];
  };
}[MaintenanceJobType];

/** The one thing that a worker says, last. It counts only when the worker then ends without a fault. */
export type MaintenanceJobMessage =
  | { readonly kind: 'done'; readonly result: object }
  | {
      readonly kind: 'error';
      readonly error: {
        readonly message: string;
        readonly stack: string | undefined;
        readonly code?: 'ENOSPC';
      };
    };

type Finished<Type extends MaintenanceJobType> = MaintenanceJobs[Type]['result'] & {
  readonly jobId: string;
  readonly queued: false;
};

let tellWindows: (event: MaintenanceJobStatusEvent) => void = () => {};
let jobsBegun = 0;
let running = 0;

/** Set at start-up: `utils` knows no windows. */
export function onMaintenanceJobStatus(listener: typeof tellWindows): void {
  tellWindows = listener;
}

/** Whether any maintenance worker of this process is at work. */
export const isMaintenanceJobRunning = (): boolean => running > 0;

/** Has a job done now. The caller holds the workspace for maintenance. */
export async function runMaintenanceJobImmediately<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const jobId = `${type}-${Date.now()}-${++jobsBegun}`;
  running++;
  tellWindows({ jobId, type, kind: 'started' });
  try {
    const result = (await runWorker(type, payload)) as MaintenanceJobs[Type]['result'];
    tellWindows({ jobId, type, kind: 'done', result });
    return { ...result, jobId, queued: false };
  } catch (cause) {
    const stack = cause instanceof Error ? cause.stack : undefined;
    log.error('Maintenance worker failed.', { jobId, type, error: messageOf(cause), stack });
    const failure = isDiskFull(cause)
      ? workspaceDiskFull(cause)
      : new QelError(
          'QEL_MAINTENANCE_WORKER_FAILED',
          'Workspace maintenance failed. Check System Logs or contact support before retrying.',
          { cause },
        );
    tellWindows({ jobId, type, kind: 'error', error: failure.message });
    throw failure;
  } finally {
    running--;
  }
}

function runWorker(type: MaintenanceJobType, payload: object): Promise<object> {
  const worker = new Worker(builtFile('maintenance-job-worker.js'), {
    workerData: { type, payload },
    argv: process.argv.slice(2),
  });
  return new Promise((resolve, reject) => {
    let last: MaintenanceJobMessage | undefined;
    worker.on('message', (message) => {
      last = message;
    });
    worker.on('error', reject);
    worker.on('exit', (code) => {
      if (last?.kind === 'done' && code === 0) return resolve(last.result);
      const how = code ? `with code ${code}` : 'without a completion result';
      const error = new Error(`Maintenance job ${type} exited ${how}`);
      reject(last?.kind === 'error' ? Object.assign(error, last.error) : error);
    });
  });
}

const queue = createMaintenanceQueue();

/** Has a job done when its turn comes. One that already waits or goes on isn't done twice. */
export function enqueueMaintenanceJob<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const key = 'caseId' in payload ? `${type}:${payload.caseId}` : type;
  return queue.add(key, () => runMaintenanceJobImmediately(type, payload));
}

/** Runs the work while no queued job does. */
export const withMaintenanceQueuePaused = queue.withPaused;
